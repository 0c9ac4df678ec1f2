// Recording images.
#include <string>

#include "plugins/trapper/graphics/image.h"
#include "plugins/trapper/graphics/path_operators.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/recording/prim_device.h"

namespace rip::plugin::trapper {
namespace {

// Records images by either of two ways. A plain image with a data procedure has its samples read
// and dropped in one call; others are declined and come as rows between begin_image_rows and
// end_image_rows, which appends them to a file. Both ways end in add_image, which makes a
// rectangle that knows the file, the offset and the image's number. While rows come, the matrix
// and the bounds are the image's, so the end call is needed to bring the old ones back.
constexpr int32_t kMostImages = 9999;

void pass_over_samples(const GPS_image& image, ColourSpace space) {
  // Widened before multiplying, so that a large image does not overflow. 100 by 50 in four
  // components is 20000.
  uint64_t left = uint64_t(image.width) * uint64_t(image.height) * uint64_t(component_count(space));
  while (left > 0) {
    poll_host();
    const uint64_t passed = image.data_procedure();
    // An answer of 0 ends the loop, as no more will come, and one larger than what is left is
    // capped so that the count cannot wrap.
    left -= passed > 0 ? std::min(passed, left) : left;
  }
}

}  // namespace

bool PrimDevice::name_image_file() {
  if (image_counter_ >= kMostImages) return refuse(kImageFileNotOpened);
  // Later images of a page share the file of the first. With the template "a#" the first page uses
  // "a1", and the next one that has images "a2".
  if (image_counter_++ > 0) return true;
  file_name_.clear();
  const std::string number = std::to_string(++file_number_);
  for (const char& c : file_template_) {
    file_name_ += c == '#' ? std::string_view(number) : std::string_view(&c, 1);
  }
  // Only numbered files count their images.
  if (file_template_.find('#') == String::npos) image_counter_ = 0;
  return true;
}

void PrimDevice::add_image(const GPS_image& image, int64_t offset) {
  // The image's matrix leads from user space to samples, so its inverse is needed to place it.
  // Without an inverse the image has no area to record, and it is left out.
  const std::optional<GPS_matrix> to_user = GPS_matrix_invert(image.matrix);
  if (!to_user) return;
  const GPS_matrix to_device = *to_user * gstate().ctm;
  // The outline is the whole grid of samples, 0 to width and 0 to height, carried to device space,
  // where paths are kept.
  const Setting own_path(gstate().path,
                         GPS_box_path({0, 0, double(image.width), double(image.height)}));
  gstate().path->transform(to_device);
  VePrim* prim = add_object(RunKind::image);
  if (!prim) return;
  VeSetPrimRaster(*prim, file_name_, offset, image_counter_);
  VeSetPrimContentViewMatrix(*prim, to_device * *GPS_matrix_invert(page_to_device_));
  prim->is_image = true;
}

DeviceAnswer PrimDevice::image(const GPS_image& image, ColourSpace space) {
  if (!recording_) return DeviceAnswer::handled;
  // Declined before a name is taken: begin_image_rows takes one itself, and the image would
  // otherwise be counted twice.
  if (!image.data_procedure || !GPS_image_is_plain(image, space)) return DeviceAnswer::declined;
  if (keep_images_ && !name_image_file()) return DeviceAnswer::failed;
  pass_over_samples(image, space);
  if (keep_images_) add_image(image, 0);
  return DeviceAnswer::handled;
}

bool PrimDevice::begin_image_rows(const GPS_image& image) {
  auto progress = make_owned<ImageInProgress>(gstate().ctm, bounds);
  IflWriter& writer = progress->writer;
  if (keep_images_) {
    if (!name_image_file()) return false;
    writer.file_name = file_name_;
    writer.description = std::to_string(image_counter_);
    writer.reference = {image.width / 2.0, image.height / 2.0};
    writer.pixel_type = gstate().color.space == ColourSpace::cmyk ? kIflCmyk : kIflGray;
    if (IflRasPixels(writer, image.width, image.height)) return refuse(kImageFileNotOpened);
    // Asked before the first line, when the file's size is where the header will go. After one
    // image of 10 by 10 in CMYK, the next begins at 64 + 400 = 464.
    progress->offset = IflFileSize(writer);
  }
  // Kept only once nothing can fail any more, so a refused image leaves the matrix and the bounds
  // untouched.
  image_ = std::move(progress);
  error = 0;
  // For now the device is the image, so that its rows are the image's lines.
  GPSsetmatrix(image.matrix);
  bounds = {0, 0, image.width - 1, image.height - 1};
  return true;
}

void PrimDevice::image_row(int32_t, int32_t y, std::span<const std::span<const uint8_t>> planes) {
  // After one bad row the rest are passed over, and end_image_rows answers for the failure.
  if (!image_ || !keep_images_ || error) return;
  IflWriter& writer = image_->writer;
  if (planes[0].size() > size_t(writer.width) || y >= writer.height) {
    refuse(kImageLineOutside);
    return;
  }
  Vec<uint8_t>& line = image_->line;
  line.clear();
  for (size_t x = 0; x < planes[0].size(); x++) {
    // Planes are woven together pixel by pixel: C, M, Y, K of the first, then of the second. Each
    // plane must be as long as the first.
    for (const std::span<const uint8_t> plane : planes) line.push_back(plane[x]);
  }
  if (IflWriteLine(writer, writer.pixel_type, line)) refuse(kImageLineNotWritten);
}

bool PrimDevice::end_image_rows(const GPS_image& image) {
  const Owned<ImageInProgress> progress = std::move(image_);
  // Restored before any early return, and before add_image, which places the image by the
  // program's matrix.
  GPSsetmatrix(progress->ctm);
  bounds = progress->bounds;
  if (IflClose(progress->writer)) refuse(kImageLineNotWritten);
  if (error) return false;
  if (keep_images_) add_image(image, progress->offset);
  return true;
}

}  // namespace rip::plugin::trapper
