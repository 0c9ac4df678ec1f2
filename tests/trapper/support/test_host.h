// A small RIP for the trapper: it holds a scene, sends it, answers the callbacks, and paints
// objects and traps into plates.
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <memory>

#include "framework/plugin_records.h"
#include "tests/trapper/support/figures.h"

namespace rip::plugin::trapper {

// Cyan, magenta, yellow, black and two spot colours.
constexpr size_t kSeparations = 6;
using Tints = std::array<float, kSeparations>;
constexpr float kNo = SpreadColor::kAbsent;

struct Colour {
  Tints tints = {0, 0, 0, 0, kNo, kNo};
  bool overprint = false;
};

inline Colour cmyk(float c, float m, float y, float k) {
  return {{c, m, y, k, kNo, kNo}};
}

enum class InkType { normal, opaque, transparent };

// Many strokes may lie under one long clip.
using SharedClips = std::vector<std::shared_ptr<const Figure>>;

// Something that the trapper has sent back.
struct Mark {
  Figure figure;
  Colour colour;
  float stroke_width;  // 0 for a fill
  SharedClips clips;
};

struct SceneObject {
  enum Kind { kPath, kRectangle, kGlyph, kImage, kVignette };

  Kind kind = kPath;
  Figure figure;  // of a glyph: about its origin
  Colour colour;  // of an image or vignette: how it is painted, which the trapper is not told
  std::vector<Figure> clips = {};
  double stroke_width = 0;
  GPS_point origin = {};
  int32_t glyph_index = 0;
  float text_size = 20;

  GPS_box box = {};
  TrapPrimitive primitive = 0;
  std::vector<Mark> marks = {};

  Figure outline() const { return figure.moved(origin.x, origin.y); }
};

struct Plates {
  int size;
  std::vector<Tints> pixels;

  const Tints& at(int x, int y) const { return pixels[size_t(y * size + x)]; }
};

// One at a time. From its start the engine's parts can be used on their own.
class TestHost {
 public:
  // The page is square, and begins with its paper.
  explicit TestHost(int size = 120, double dpi = 600);
  ~TestHost();

  SceneObject& add(const Figure& figure, const Colour& colour,
                   SceneObject::Kind kind = SceneObject::kPath);
  SceneObject& add_glyph(const Figure& figure, GPS_point origin, const Colour& colour);

  // Drops the pool, as a RIP does between zones.
  void bind();
  // From `bind` to `trap_prepare`; false at the first call that fails.
  bool send_scene();
  bool trap() { return send_scene() && calls->trap_generate(); }
  bool send_path(const Figure& figure);
  // In pixels of this host.
  float points(double pixels) const { return float(pixels * 72 / dpi); }

  Plates plates(bool with_traps = true) const;
  // Of all objects, from the bottom.
  std::vector<Mark> marks() const;

  const int size;
  double dpi;
  trap_param_record params;
  Tints ink_density = {0.61f, 0.76f, 0.16f, 1.7f, 0.4f, 0.9f};
  std::array<InkType, kSeparations> ink_type = {};
  std::deque<SceneObject> objects;
  std::function<void()> after_reset;  // for settings of the engine
  std::function<bool(trapping_binding&)> binder;
  const trap_function_table* calls = nullptr;

  // Counts down, and refuses when it comes to 0.
  struct Refusal {
    int64_t left = -1;
    bool now() { return left >= 0 && left-- == 0; }
  };
  Refusal refused_allocation, refused_poll, refused_callback;
  int32_t poll_answer = -1;
  int32_t countdown = 1;
  size_t memory_limit = SIZE_MAX;

  std::vector<std::pair<int32_t, int32_t>> errors;  // kind and number
  size_t peak_memory = 0;
  size_t outlines_sent = 0;
  size_t open_clip_saves() const { return saved_clips_.size(); }

 private:
  friend struct Callbacks;
  struct Block {
    Block *previous, *next;
    size_t size;
  };

  bool send_object(size_t index, std::vector<Figure>& open_clips);
  void drop_pool();
  const std::vector<TrapObject>& objects_near(const GPS_box& box);

  Block pool_ = {&pool_, &pool_, 0};
  size_t memory_ = 0;
  std::vector<std::vector<TrapObject>> grid_;
  std::map<std::pair<Tints, bool>, TrapObject> colours_;
  std::deque<std::pair<GPS_box, std::vector<TrapObject>>> searches_;

  TrapObject selected_ = 0;
  Figure path_;
  Colour trap_colour_;
  SharedClips clips_;
  std::vector<size_t> saved_clips_;
};

}  // namespace rip::plugin::trapper
