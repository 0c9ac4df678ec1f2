// PDF input and output: neither is built. Nothing is captured, and there are no PDF contexts.
#pragma once

#include <cstdint>
#include <span>

namespace rip {

struct file_record;
struct gstate_record;
struct image_args;
struct path_record;
struct ps_object;
struct stroke_params;

inline bool pdfout_is_active() {
  return false;
}
[[nodiscard]] inline bool pdfout_paint_path(const path_record& /*path*/, uint32_t /*fill_rule*/,
                                            int /*color_type*/) {
  return true;
}
[[nodiscard]] inline bool pdfout_stroke_path(const stroke_params& /*params*/, int /*color_type*/) {
  return true;
}
[[nodiscard]] inline bool pdf_run_glyph(file_record* /*stream*/) {
  return true;
}
[[nodiscard]] inline bool pdfout_image_begin(const image_args& /*args*/) {
  return true;
}
[[nodiscard]] inline bool pdfout_image_data(const image_args& /*args*/,
                                            std::span<const uint8_t> /*row*/) {
  return true;
}
[[nodiscard]] inline bool pdfout_image_end(int32_t /*rows*/) {
  return true;
}
inline bool pdfout_wants_pattern(int32_t /*serial*/) {
  return false;
}
[[nodiscard]] inline bool pdfout_pattern_begin(const ps_object& /*dict*/) {
  return true;
}
[[nodiscard]] inline bool pdfout_pattern_end() {
  return true;
}
// It may put a file that can be read again in the place of the data.
[[nodiscard]] inline bool pdfout_add_shading(const ps_object& /*dict*/, ps_object& /*data*/) {
  return true;
}
[[nodiscard]] inline bool pdfout_end_shading() {
  return true;
}
inline void pdf_restore_hook(int /*level*/) {}
inline bool pdfout_purge() {
  return false;
}
inline void pdfout_set_job_error(bool /*failed*/) {}
[[nodiscard]] inline bool pdfout_end_page(int /*kind*/) {
  return true;
}
[[nodiscard]] inline bool pdfout_stream_finished(file_record* /*stream*/, int64_t /*length*/,
                                                 uint32_t /*adler32*/) {
  return true;
}
template <typename Function>
[[nodiscard]] bool pdf_forall_gstates(Function&& /*each*/) {
  return true;
}

}  // namespace rip
