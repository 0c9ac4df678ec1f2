// An image as the operators hand it to a device, and as native code may make one.
#pragma once

#include <memory>
#include <span>

#include "core/colour/color_chain.h"
#include "core/geometry/matrix.h"
#include "core/images/mask_bits.h"
#include "core/interp/names.h"
#include "core/interp/stack.h"

namespace rip {

enum class ImageKind : uint8_t {
  mask = 0,  // imagemask
  image = 1,
  masked_image = 2,  // ImageType 3 and 4
  image_mask = 3,    // their mask
  line_work = 16,    // ImageType 10
  color_runs = 17,   // ImageType 11
};

// How the mask of a masked image comes.
enum class MaskInterleave : uint8_t {
  none = 0,
  by_color = 1,   // it is made from the image's samples
  by_sample = 2,  // a sample before each pixel
  by_row = 3,     // blocks of its rows before blocks of the image's
  separate = 4,   // from its own source, all of it first
};

// How samples lie in their sources. Every row begins a byte.
struct SampleLayout {
  int32_t width = 0;
  int32_t height = 0;
  int32_t bits = 8;  // 1, 2, 4, 8 or 12
  int32_t components = 1;
  int32_t source_count = 1;  // 1, or one for each component
  int32_t rows_per_block = 1;

  // From each source.
  size_t bytes(int64_t pixels) const {
    return size_t((pixels * bits * (source_count > 1 ? 1 : components) + 7) / 8);
  }
};

// Rows with more are refused.
constexpr int64_t kMostSamplesInRow = int64_t{1} << 26;

class HookedImage;
class SamplesAhead;
class image_filter_pipeline;
struct FilterPipelineDelete {
  void operator()(image_filter_pipeline* pipeline) const;
};

// With filters, everything but the sources describes what comes out of them.
struct image_args : SampleLayout {
  ImageKind kind = ImageKind::image;
  int color_type = kImageColor;
  SpaceKind space_kind = SpaceKind::none;  // none: the colour type has its space already
  ps_object space = ps_null();             // null for a device space
  PoolArray<float> decode;                 // two values for each component; none for masks
  ps_matrix matrix;                        // from user space to samples

  const ps_object* sources = nullptr;  // on the temporary stack
  std::span<const uint8_t> samples;    // in place of sources, for images made by native code
  SamplesAhead* ahead = nullptr;       // has read some of the sources already
  int operator_name = sys::image;
  HookedImage* hooks = nullptr;  // while a job's hooks want its rows
  int operand_count = 0;         // that the device takes off the stack

  bool polarity = false;  // a mask paints where its sample is 1
  bool interpolate = false;
  bool pixel_centres = false;  // covers the pixels that a fill of its outline would
  bool rebuilt = false;        // from samples that have been through the filters already
  int32_t separation = -1;     // the plate of a job that is being recombined

  MaskInterleave interleave = MaskInterleave::none;
  image_args* mask = nullptr;
  mask_color key;
  std::unique_ptr<image_filter_pipeline, FilterPipelineDelete> filters;

  bool is_mask() const { return kind == ImageKind::mask || kind == ImageKind::image_mask; }
  bool is_coded() const { return kind == ImageKind::line_work || kind == ImageKind::color_runs; }
  bool is_picture() const {
    return (kind == ImageKind::image || kind == ImageKind::masked_image) && width != 1 &&
           height != 1 && bits != 1;
  }
};

// Decode as [0 1] for each component. False after VMerror.
[[nodiscard]] bool image_args_alloc_decode(image_args& args);

// Reads the operands of the operator with this system name and leaves them where they are. What
// the record refers to is pushed onto the temporary stack. `mask` is filled for masked images.
[[nodiscard]] bool image_read_arguments(const ps_stack& stack, int operator_name, image_args& args,
                                        image_args& mask);

// From samples to device space; undefinedresult when there is no such matrix.
[[nodiscard]] bool image_device_matrix(const image_args& args, ps_matrix& to_device);

// The operators, for whoever has an operand stack of their own.
[[nodiscard]] bool image_from_stack(ps_stack& stack);
[[nodiscard]] bool imagemask_from_stack(ps_stack& stack);

}  // namespace rip
