// Reading a text in a composite font: each character is found by a walk from the root down to a
// font that has glyphs, on which every level takes the bytes that its FMapType says.
//
// The levels are kept here. The graphics state only ever gets the font at the bottom, set up for
// the matrices above it, and has the root back at the end.
#pragma once

#include "core/fonts/composite/cmap.h"
#include "core/fonts/fonts.h"
#include "core/fonts/render_char.h"

namespace rip {

class CompositeText {
 public:
  // For the current font, which has been set up.
  CompositeText();
  ~CompositeText();
  CompositeText(const CompositeText&) = delete;
  CompositeText& operator=(const CompositeText&) = delete;

  // Takes a character off the text, which is not empty, and makes its font the current one.
  [[nodiscard]] bool next(ByteSpan& text, char_spec& spec);
  // For the last character, whose CIDFont has no glyph for it: makes it the one that its CMap puts
  // in its place, and that one's font the current one.
  [[nodiscard]] bool replace_by_notdef(char_spec& spec);

 private:
  static constexpr int kDeepest = 8;
  static constexpr int32_t kNoCode = -1;

  struct Level {
    ps_object font;
    uint32_t serial = 0;  // new whenever a level is set up; 0: it never was
    uint32_t above;       // the serial of the level that it was set up for
    ps_object encoding;
    ps_object descendants;
    int32_t map_type;
    int32_t escape;
    int32_t shift_in;
    int32_t shift_out;
    ps_object ranges;  // SubsVector
    CMap cmap;
    font_matrices matrices;
    int32_t chosen;  // the font number that leads on from here

    bool is_modal() const { return map_type == 3 || map_type == 7 || map_type == 8; }
    bool read(const ps_object& composite);
  };
  struct Leaf {
    uint32_t above;
    gstate_text text;
  };

  // Many programs show their characters one by one, and setting up the levels costs more than
  // painting one. So a text leaves for the next its root and the font last set up below it; but
  // not within a character, where the text state has marks that suit no other place.
  struct Left {
    bool valid = false;
    uint32_t restores;
    Level root;
    gstate_text leaf;
  };
  static Left left_;

  bool is_current() const;
  bool take_over();
  bool start_again();
  bool descendant_of(const Level& level, int32_t number, ps_object& font) const;
  bool descend(int32_t number);
  void ascend();
  bool install(const Level& parent, const ps_object& font);
  void resume(ByteSpan& text, int32_t& number);
  bool follow_modal_levels(ByteSpan& text, int32_t& number);
  bool split_code(ByteSpan& text, int32_t& number, int32_t& code, char_spec& spec) const;
  bool finish_mapped(ByteSpan& text, char_spec& spec);

  gstate_text root_;
  ps_matrix ctm_;       // for which the levels were set up ...
  uint32_t restores_;   // ... and when
  bool sound_ = false;  // that has succeeded
  Level levels_[kDeepest];
  int depth_ = 0;               // levels passed
  ps_object base_ = ps_null();  // the font below them, unless that is levels_[depth_]
  uint32_t serials_ = 0;
  GrowingArray<Leaf, 2> leaves_;
  const Leaf* installed_ = nullptr;
};

void composite_text_init();

}  // namespace rip
