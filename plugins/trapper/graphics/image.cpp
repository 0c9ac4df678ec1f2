// Offering an image to the device, and sampling it for one that wants rows.
#include "plugins/trapper/graphics/image.h"

#include "framework/integers.h"
#include "plugins/trapper/base/host.h"
#include "plugins/trapper/graphics/gstate.h"
#include "plugins/trapper/graphics/scan.h"

namespace rip::plugin::trapper {
namespace {

using Sources = std::array<const uint8_t*, 4>;

// One component of an image, from its samples to the device's bytes.
class Component {
 public:
  // Interleaved samples are reached by stride and offset: component 1 of four at column 5 is
  // sample 5 * 4 + 1 = 21. With separate buffers it is simply sample 5.
  Component(const GPS_image& image, const Sources& sources, ColourSpace space, int index)
      : image_(image),
        data_(sources[image.multiple_sources ? index : 0]),
        stride_(image.multiple_sources ? 1 : component_count(space)),
        offset_(image.multiple_sources ? 0 : index),
        mask_((1 << image.bits_per_component) - 1) {
    const bool gray = space == ColourSpace::gray;
    const GPS_sampled_function& transfer =
        gstate().color.functions->transfer[gray ? GPS_color_functions::kGray : index];
    const auto [min, max] = image.decode[index];
    // Decoding and transfer are worked out once for each possible sample. With two bits and the
    // default decode, samples 0 to 3 stand for 0, 1/3, 2/3 and 1; a decode from 1 to 0 inverts
    // them.
    for (int sample = 0; sample <= mask_; sample++) {
      const uint8_t value = GPS_color_byte(min + sample * (max - min) / mask_);
      table_[sample] = gray ? transfer.table[value] : transfer.ink(value);
    }
  }

  void sample(GPS_point at, GPS_point step, std::span<uint8_t> row) const {
    const int bits = image_.bits_per_component;
    for (uint8_t& byte : row) {
      // The first sample is in the high bits. At two bits, bit 10 is in byte 1 and is shifted down
      // by 8 - 2 - 2 = 4. No sample crosses a byte, because only depths of 1, 2, 4 and 8 get here.
      const size_t bit = (column(at.x) * stride_ + offset_) * bits;
      byte = table_[line(at.y)[bit / 8] >> (8 - bits - bit % 8) & mask_];
      at = at + step;
    }
  }

  // Plain samples, one to a pixel.
  void copy(GPS_point at, std::span<uint8_t> row) const {
    const uint8_t* samples = line(at.y) + offset_;
    // Rounded down before counting on: from -0.5 the columns are -1, 0, 1, and the first is
    // clamped to 0. Truncation would start at 0 and shift the whole row by one.
    int64_t x = integer_from_double<int32_t>(std::floor(at.x));
    for (uint8_t& byte : row)
      byte = samples[std::clamp<int64_t>(x++, 0, image_.width - 1) * stride_];
  }

 private:
  // Positions just outside the image take the nearest edge sample. Needs a width of at least 1,
  // which `render_rows` makes sure of.
  size_t column(double u) const {
    return std::clamp(integer_from_double<int32_t>(u), 0, image_.width - 1);
  }
  const uint8_t* line(double v) const {
    const size_t y = std::clamp(integer_from_double<int32_t>(v), 0, image_.height - 1);
    return data_ + y * size_t(image_.bytes_per_row);
  }

  const GPS_image& image_;
  const uint8_t* data_;
  size_t stride_, offset_;  // in samples
  int mask_;
  std::array<uint8_t, 256> table_ = {};
};

// The image's matrix leads from user space to samples, so its inverse followed by the CTM leads
// from samples to the device. A singular image matrix is an error, but an image flattened by the
// CTM or without samples just paints nothing.
int render_rows(const GPS_image& image, const Sources& sources, ColourSpace space) {
  const std::optional<GPS_matrix> to_user = GPS_matrix_invert(image.matrix);
  if (!to_user) return GPS_set_error(GPSundefinedresult);
  const GPS_matrix to_device = *to_user * gstate().ctm;
  const std::optional<GPS_matrix> to_image = GPS_matrix_invert(to_device);
  if (!to_image || image.width == 0 || image.height == 0) return 0;

  // The image's outline on the device decides which pixels are painted; each is then traced back
  // to a sample.
  const PathRef outline = GPS_box_path({0, 0, double(image.width), double(image.height)});
  outline->transform(to_device);
  GPS_shape footprint;
  GPS_span_target target(footprint);
  GPS_fill_path_shape(target, outline, FillRule::nonzero, 1);

  // Copying needs one sample to a pixel in the same direction. A mirrored or scaled image is
  // sampled pixel by pixel.
  const bool direct = to_image->linear() == GPS_matrix() && GPS_image_is_plain(image, space);
  Vec<Component> components;
  for (int i = 0; i < component_count(space); i++)
    components.emplace_back(image, sources, space, i);
  std::array<Vec<uint8_t>, 4> rows;
  std::array<std::span<const uint8_t>, 4> planes;
  for (const GPS_span& span : footprint.spans) {
    poll_host();
    // Sampled at the middle of the pixel: at double size from the origin, pixel 3 gives 3.5 / 2 =
    // 1.75, which is column 1.
    const GPS_point at = GPS_transform(*to_image, {span.first + 0.5, span.y + 0.5});
    for (size_t i = 0; i < components.size(); i++) {
      // `last` is included: a span from 10 to 14 needs five bytes. Resizing can move the row, so
      // its plane is set again for each span.
      rows[i].resize(size_t(span.last - span.first) + 1);
      if (direct) {
        components[i].copy(at, rows[i]);
      } else {
        components[i].sample(at, GPS_dtransform(*to_image, {1, 0}), rows[i]);
      }
      planes[i] = rows[i];
    }
    gstate().device->image_row(span.first, span.y, std::span(planes).first(components.size()));
  }
  return 0;
}

bool has_usual_depth(const GPS_image& image) {
  const int bits = image.bits_per_component;
  return bits == 1 || bits == 2 || bits == 4 || bits == 8;
}

int render(const GPS_image& image, GPS_device& device, ColourSpace space) {
  const size_t source_count = image.multiple_sources ? component_count(space) : 1;
  // Bits in one row of one buffer. 100 CMYK pixels of 8 bits need 400 bytes interleaved, but 100
  // in each separate buffer. The check also refuses a negative row length, so the size below
  // cannot be negative.
  const int64_t row_bits = int64_t(image.width) * image.bits_per_component *
                           (component_count(space) / int(source_count));
  if (!has_usual_depth(image) || image.width < 0 || image.height < 0 ||
      row_bits > int64_t(image.bytes_per_row) * 8) {
    return GPS_set_error(GPSrangecheck);
  }
  Sources sources = image.data;
  std::array<Vec<uint8_t>, 4> fetched;
  if (!sources[0] && image.data_source) {
    const size_t size = size_t(image.bytes_per_row) * size_t(image.height);
    std::array<uint8_t*, 4> buffers = {};
    for (size_t i = 0; i < source_count; i++) {
      // The spare byte keeps the pointer from being null when the size is 0, which the check below
      // would take for a missing source.
      fetched[i].resize(size + 1);
      sources[i] = buffers[i] = fetched[i].data();
    }
    image.data_source(size, std::span(buffers).first(source_count));
  }
  for (size_t i = 0; i < source_count; i++) {
    if (!sources[i]) return GPS_set_error(GPSundefinedresult);
  }
  // Once the rows have begun they are ended even if rendering failed, and a failure to end them
  // replaces the earlier result.
  if (!device.begin_image_rows(image)) return GPS_set_error(GPSdeviceerror);
  const int result = render_rows(image, sources, space);
  return device.end_image_rows(image) ? result : GPS_set_error(GPSdeviceerror);
}

// A kind the special call declines still gets a second chance with `image`. Only when that
// declines too does the caller render rows.
DeviceAnswer offer(const GPS_image& image, GPS_device& device, ColourSpace space) {
  DeviceAnswer answer = DeviceAnswer::declined;
  if (image.kind == 0) answer = device.kind0_image(image, space);
  if (image.kind < 0) answer = device.special_image(image);
  return answer == DeviceAnswer::declined ? device.image(image, space) : answer;
}

}  // namespace

// Only the decodes of components in use are compared.
bool GPS_image_is_plain(const GPS_image& image, ColourSpace space) {
  const auto decodes = std::span(image.decode).first(component_count(space));
  return image.bits_per_component == 8 && GPS_transfer_is_identity(space) &&
         std::ranges::all_of(decodes, [](auto pair) { return pair == GPS_image::Decode(); });
}

// A busy device gets nothing, and that counts as success. The depth of kind 0 is not checked here
// but in `render`, as the device may accept the image first.
int GPSimage(const GPS_image& image) {
  GPS_device& device = *gstate().device;
  if (device.busy) return 0;
  if (image.kind < -6 || image.kind > 1 || (image.kind == 1 && !has_usual_depth(image)) ||
      (image.kind >= 0 && (image.width < 0 || image.height < 0))) {
    return GPS_set_error(GPSrangecheck);
  }
  const ColourSpace space = gstate().color.space;
  const DeviceAnswer answer = offer(image, device, space);
  if (answer != DeviceAnswer::declined) return GPS_device_result(answer == DeviceAnswer::handled);
  // `begin` and `end` enclose only the rendering done here, and `end` follows whatever the result.
  device.begin();
  const int result = render(image, device, space);
  device.end();
  return result;
}

}  // namespace rip::plugin::trapper
