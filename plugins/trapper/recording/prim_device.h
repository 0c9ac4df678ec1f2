// The recording device: what is painted on it becomes primitives of the active display list, in
// nested groups that follow the clips.
#pragma once

#include <string_view>

#include "plugins/trapper/primitives/prim.h"
#include "plugins/trapper/raster/ifl.h"

namespace rip::plugin::trapper {

struct VePageDescription {
  double width = 1512;  // in pixels
  double height = 1008;
  double resolution = 1200;
  GPS_point origin = {0, 792};  // of the page's space, in points
  // The page's space is millimetres from the origin, y upwards; or else device space itself.
  bool in_millimetres = true;
  double clip_margin = 0;  // in points: by which a rectangle that clips the whole page is widened
  Vec<String> font_names;
};

enum PrimDeviceError : int32_t {
  kImageLineNotWritten = 36001,
  kNoUsableFont = 36003,
  kImageFileNotOpened = 36004,
  kImageLineOutside = 36005,
};

enum class RunKind { path = 1, text = 3, image = 4, vignette = 6 };

// Made with `create`; it frees itself when it is closed.
class PrimDevice : public GPS_device {
 public:
  // The first image of a page replaces each '#' of the template by a number, and names the file for
  // all. Without `keep_images` they leave neither a file nor a primitive.
  PrimDevice(const VePageDescription& page, std::string_view file_template, bool keep_images);

  // Makes the current path a vignette, and ignores fills, text and images, which are its steps,
  // until recording is switched on again.
  void PRIM_vignette_end();
  void PRIM_recording_on() { recording_ = true; }

  void close() override;
  void fill_spans(int32_t dx, int32_t dy, const GPS_shape& shape) override;
  bool fill(FillRule rule) override;
  DeviceAnswer clip(FillRule rule) override;
  bool initclip() override;
  bool erase_page(int flag) override;
  bool after_gsave() override;
  bool after_grestore() override;

  DeviceAnswer show(const GPS_text& text, GPS_point& advance) override;

  // Plain images with a data procedure are taken whole: only their place is recorded. Others come
  // line by line, and their samples go to the file.
  DeviceAnswer image(const GPS_image& image, ColourSpace space) override;
  bool begin_image_rows(const GPS_image& image) override;
  void image_row(int32_t x, int32_t y, std::span<const std::span<const uint8_t>> planes) override;
  bool end_image_rows(const GPS_image& image) override;

  // Told of each primitive before it is made.
  void (*run_hook)(RunKind kind, void* argument) = nullptr;
  void* hook_argument = nullptr;

 private:
  struct Group {
    VePrim* prim;
    int32_t save_level;
  };

  // An image that is coming line by line.
  struct ImageInProgress {
    GPS_matrix ctm;  // these two as they were before it
    GPS_bounds bounds;
    IflWriter writer = {};
    int64_t offset = 0;
    Vec<uint8_t> line = {};
  };

  bool refuse(PrimDeviceError reason);
  VePrim* prim_make(RunKind kind);
  VePrim* add_object(RunKind kind);
  void add_text_run(std::string_view characters, std::span<GPS_point> origins,
                    const GPS_matrix& text_matrix);
  bool name_image_file();
  void add_image(const GPS_image& image, int64_t offset);

  GPS_matrix page_to_device_;
  double clip_margin_;  // in pixels
  Vec<Group> groups_;   // the page's first, the one that takes new primitives last
  int32_t save_level_ = -1;
  bool recording_ = true;
  bool initclip_seen_ = false;
  bool finished_ = false;

  String file_template_;
  String file_name_;
  bool keep_images_;
  int32_t image_counter_ = 0;
  int32_t file_number_ = 0;
  Owned<ImageInProgress> image_;
};

}  // namespace rip::plugin::trapper
