// Writes one image into a TIFF file.
#include "plugins/tiffout/tiff_writer.h"

#include <array>
#include <limits>

namespace rip::plugin::tiffout {
namespace {

constexpr int64_t kLargestFile = std::numeric_limits<uint32_t>::max();
constexpr int64_t kDirectoryPointer = 4;  // where the header says where the directory is

constexpr std::array<uint8_t, 256> kReversed = [] {
  std::array<uint8_t, 256> reversed = {};
  for (int byte = 0; byte < 256; byte++) {
    for (int bit = 0; bit < 8; bit++) {
      if (byte & 1 << bit) reversed[byte] |= uint8_t(0x80 >> bit);
    }
  }
  return reversed;
}();

class PlainCoder : public StripCoder {
 public:
  explicit PlainCoder(size_t row_bytes) : row_bytes_(row_bytes) {}
  void code_row(const uint8_t* row, std::vector<uint8_t>& out) override {
    out.insert(out.end(), row, row + row_bytes_);
  }

 private:
  size_t row_bytes_;
};

std::unique_ptr<StripCoder> make_coder(const TiffLayout& layout) {
  switch (layout.compression) {
    case TiffCompression::none:
      return std::make_unique<PlainCoder>(layout.row_bytes());
    case TiffCompression::packbits:
      return make_packbits_coder(layout.row_bytes());
    case TiffCompression::lzw:
      return make_lzw_coder(layout.row_bytes());
    default:
      return make_fax_coder(layout.compression, layout.width);
  }
}

}  // namespace

TiffWriter::TiffWriter(const TiffLayout& layout, OutputFile& file)
    : layout_(layout), file_(file), planes_(size_t(layout.planes)) {
  for (Plane& plane : planes_) plane.coder = make_coder(layout);
  std::vector<uint8_t> header(2, layout.big_endian ? 'M' : 'I');
  TiffBytes numbers(layout.big_endian, header);
  numbers.put_short(42);
  numbers.put_long(0);
  file_.append(header.data(), header.size());
}

void TiffWriter::write_row(const uint8_t* row, size_t plane_stride) {
  if (strip_rows_ == layout_.rows_per_strip && strip_rows_ > 0) end_strip();
  if (strip_rows_ == 0) {
    for (Plane& plane : planes_) plane.strip_sizes.push_back(0);
  }
  for (Plane& plane : planes_) {
    plane.coder->code_row(row, plane.coded);
    row += plane_stride;
  }
  // A strip lies in the file in one piece, so planes wait until theirs is complete.
  if (planes_.size() == 1) write_coded(planes_[0]);
  strip_rows_++;
  rows_++;
}

void TiffWriter::write_coded(Plane& plane) {
  if (layout_.reverse_bits) {
    for (uint8_t& byte : plane.coded) byte = kReversed[byte];
  }
  if (plane.strip_offsets.size() < plane.strip_sizes.size()) {
    plane.strip_offsets.push_back(uint32_t(file_.size()));
  }
  file_.append(plane.coded.data(), plane.coded.size());
  plane.strip_sizes.back() += uint32_t(plane.coded.size());
  plane.coded.clear();
}

void TiffWriter::end_strip() {
  for (Plane& plane : planes_) {
    plane.coder->end_strip(plane.coded);
    write_coded(plane);
  }
  strip_rows_ = 0;
}

void TiffWriter::add_layout_tags() {
  std::vector<uint32_t> offsets, sizes;
  for (const Plane& plane : planes_) {
    offsets.insert(offsets.end(), plane.strip_offsets.begin(), plane.strip_offsets.end());
    sizes.insert(sizes.end(), plane.strip_sizes.begin(), plane.strip_sizes.end());
  }
  tags_.set_long(TiffTag::image_width, uint32_t(layout_.width));
  tags_.set_long(TiffTag::image_length, rows_);
  tags_.set_longs(TiffTag::strip_offsets, offsets);
  tags_.set_longs(TiffTag::strip_byte_counts, sizes);
  tags_.set_short(TiffTag::compression, uint16_t(layout_.compression));
  if (layout_.compression == TiffCompression::group3) tags_.set_long(TiffTag::t4_options, 1);
  if (layout_.reverse_bits) tags_.set_short(TiffTag::fill_order, 2);
  if (planes_.size() > 1) tags_.set_short(TiffTag::planar_configuration, 2);
  if (layout_.rows_per_strip > 0) {
    tags_.set_long(TiffTag::rows_per_strip, uint32_t(layout_.rows_per_strip));
  }
}

bool TiffWriter::fits() const {
  return file_.size() <= kLargestFile;
}

bool TiffWriter::finish() {
  if (strip_rows_ > 0) end_strip();
  add_layout_tags();
  if (file_.size() % 2) file_.append(std::array<uint8_t, 1>{}.data(), 1);

  const int64_t offset = file_.size();
  const std::vector<uint8_t> directory = tags_.bytes(uint32_t(offset), layout_.big_endian);
  if (offset + int64_t(directory.size()) > kLargestFile) return false;
  file_.append(directory.data(), directory.size());
  std::vector<uint8_t> pointer;
  TiffBytes(layout_.big_endian, pointer).put_long(uint32_t(offset));
  file_.overwrite(kDirectoryPointer, pointer);
  return true;
}

}  // namespace rip::plugin::tiffout
