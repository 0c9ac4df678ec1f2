// Writes one image into a TIFF file.
#include "plugins/tiffout/tiff_writer.h"

#include <algorithm>
#include <array>
#include <limits>
#include <utility>

namespace rip::plugin::tiffout {
namespace {

// Rows are coded plane by plane, either here by the planes' own coders or by a crew, and both ways
// end in write_bytes, which notes where each strip starts and how long it is. Those notes become
// the directory. If the file can be overwritten, finish() appends the directory and then puts its
// place into the header. If not, the first row sets off a directory worked out beforehand, and
// finish() can only check that the promised rows came.
constexpr uint32_t kHeaderSize = 8;
constexpr int64_t kDirectoryPointer = 4;  // where the header says where the directory is

constexpr std::array<uint8_t, 256> kReversed = [] {
  std::array<uint8_t, 256> reversed = {};
  for (int byte = 0; byte < 256; byte++) {
    for (int bit = 0; bit < 8; bit++) {
      // The shift binds tighter than the mask, so this tests a single bit: for byte 6, bits 1 and
      // 2 set 0x40 and 0x20, which gives 0x60.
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

TiffWriter::TiffWriter(const TiffLayout& layout, OutputFile& file, StripCrew::Workshop* workshop)
    : layout_(layout),
      file_(file),
      planes_(size_t(layout.planes)),
      converter_(layout.form, layout.row_bytes()) {
  if (workshop && layout.compression != TiffCompression::none) {
    crew_.emplace(
        *workshop,
        StripCrew::Rows{planes_.size(), layout.row_bytes(), size_t(layout.rows_per_strip),
                        layout.form, layout.rows_are_lent},
        [this] { return make_coder(layout_); },
        [this](size_t plane, std::span<uint8_t> coded, bool ends_strip) {
          if (planes_.size() == 1) return write_bytes(planes_[0], coded, ends_strip);
          planes_[plane].coded.insert(planes_[plane].coded.end(), coded.begin(), coded.end());
          write_coded(planes_[plane], ends_strip);
        });
  } else {
    for (Plane& plane : planes_) plane.coder = make_coder(layout);
  }
  write_header(file_.can_overwrite() ? 0 : kHeaderSize);
}

bool TiffWriter::possible() const {
  return file_.can_overwrite() ||
         (layout_.height > 0 && layout_.compression == TiffCompression::none);
}

void TiffWriter::write_header(uint32_t directory) {
  std::vector<uint8_t> header(2, layout_.big_endian ? 'M' : 'I');
  TiffBytes numbers(layout_.big_endian, header);
  numbers.put_short(42);
  numbers.put_long(directory);
  file_.append(header.data(), header.size());
}

// The directory is as long wherever the strips lie, so it is made twice: to measure it, and for
// good.
void TiffWriter::write_directory_first() {
  const uint32_t step =
      layout_.rows_per_strip > 0 ? uint32_t(layout_.rows_per_strip) : layout_.height;
  std::vector<uint8_t> directory;
  // Only the strip offsets depend on the directory's length: if it has 200 bytes, the first strip
  // is put at 8 in the first pass and at 208 in the second.
  for (int pass = 0; pass < 2; ++pass) {
    std::vector<Plane> planned(planes_.size());
    auto offset = uint32_t(kHeaderSize + directory.size());
    for (uint64_t row = 0; row < layout_.height; row += step) {
      // The last strip may be shorter: 100 rows in steps of 64 give 64 and 36.
      const auto size =
          uint32_t(std::min<uint64_t>(step, layout_.height - row) * layout_.row_bytes());
      for (Plane& plane : planned) {
        plane.strip_offsets.push_back(std::exchange(offset, offset + size));
        plane.strip_sizes.push_back(size);
      }
    }
    add_layout_tags(planned, layout_.height);
    directory = tags_.bytes(kHeaderSize, layout_.big_endian);
  }
  file_.append(directory.data(), directory.size());
}

void TiffWriter::write_row(const uint8_t* row, size_t plane_stride) {
  if (rows_ == 0 && !file_.can_overwrite()) write_directory_first();
  // A full strip is closed when the next row comes, not before, so no empty strip can follow the
  // last row. The second test keeps the very first row from ending a strip when `rows_per_strip`
  // is 0.
  if (strip_rows_ == layout_.rows_per_strip && strip_rows_ > 0) end_strip();
  crew_ ? crew_->add_row(row, plane_stride) : code_row(row, plane_stride);
  strip_rows_++;
  rows_++;
}

bool TiffWriter::takes_bands(size_t height) const {
  return crew_ && (layout_.rows_per_strip == 0 || size_t(layout_.rows_per_strip) == height);
}

// Needs no directory first: a crew exists only with compression, which possible() refuses for an
// output that can't seek.
void TiffWriter::write_band(size_t rows, size_t row_stride, StripCrew::Fetch fetch) {
  crew_->add_band(rows, row_stride, std::move(fetch), layout_.rows_per_strip > 0);
  rows_ += uint32_t(rows);
}

void TiffWriter::give_back_rows(size_t most) {
  if (crew_) crew_->give_back_rows(most);
}

void TiffWriter::code_row(const uint8_t* row, size_t plane_stride) {
  for (Plane& plane : planes_) {
    plane.coder->code_row(converter_.convert(row), plane.coded);
    write_coded(plane, false);
    row += plane_stride;
  }
}

void TiffWriter::write_coded(Plane& plane, bool ends_strip) {
  // A strip lies in the file in one piece, so planes wait until theirs is complete.
  if (planes_.size() > 1 && !ends_strip) return;
  write_bytes(plane, plane.coded, ends_strip);
  plane.coded.clear();
}

void TiffWriter::write_bytes(Plane& plane, std::span<uint8_t> coded, bool ends_strip) {
  if (layout_.reverse_bits) {
    for (uint8_t& byte : coded) byte = kReversed[byte];
  }
  // The flag still tells of the bytes before: if no strip was open, these begin one. The end of a
  // strip clears it, so that the next bytes get an entry of their own.
  if (!std::exchange(plane.in_strip, !ends_strip)) {
    // May wrap in a file past 4 GiB, but then finish() answers false.
    plane.strip_offsets.push_back(uint32_t(file_.size()));
    plane.strip_sizes.push_back(0);
  }
  file_.append(coded.data(), coded.size());
  plane.strip_sizes.back() += uint32_t(coded.size());
}

void TiffWriter::end_strip() {
  strip_rows_ = 0;
  if (crew_) return crew_->end_strip();
  for (Plane& plane : planes_) {
    plane.coder->end_strip(plane.coded);
    write_coded(plane, true);
  }
}

void TiffWriter::add_layout_tags(const std::vector<Plane>& planes, uint32_t rows) {
  std::vector<uint32_t> offsets, sizes;
  // All strips of one plane are listed before those of the next, though in the file they
  // alternate: with two planes, A1 B1 A2 B2 becomes A1 A2 B1 B2.
  for (const Plane& plane : planes) {
    offsets.insert(offsets.end(), plane.strip_offsets.begin(), plane.strip_offsets.end());
    sizes.insert(sizes.end(), plane.strip_sizes.begin(), plane.strip_sizes.end());
  }
  tags_.set_long(TiffTag::image_width, uint32_t(layout_.width));
  tags_.set_long(TiffTag::image_length, rows);
  tags_.set_longs(TiffTag::strip_offsets, offsets);
  tags_.set_longs(TiffTag::strip_byte_counts, sizes);
  tags_.set_short(TiffTag::compression, uint16_t(layout_.compression));
  if (layout_.compression == TiffCompression::group3) tags_.set_long(TiffTag::t4_options, 1);
  if (layout_.reverse_bits) tags_.set_short(TiffTag::fill_order, 2);
  if (planes_.size() > 1) tags_.set_short(TiffTag::planar_configuration, 2);
  // Left out for a single strip, since that is what TIFF assumes without the tag.
  if (layout_.rows_per_strip > 0) {
    tags_.set_long(TiffTag::rows_per_strip, uint32_t(layout_.rows_per_strip));
  }
}

bool TiffWriter::fits() const {
  return file_.size() <= kLargestFile;
}

bool TiffWriter::finish() {
  if (crew_) {
    crew_->finish();
  } else if (strip_rows_ > 0) {
    end_strip();
  }
  // Here the directory is in the file already and can't be changed.
  if (!file_.can_overwrite()) return possible() && rows_ == layout_.height && fits();
  add_layout_tags(planes_, rows_);
  // TIFF wants the directory at an even offset: after 1001 bytes a zero is added, and it starts at
  // 1002.
  if (file_.size() % 2) file_.append(std::array<uint8_t, 1>{}.data(), 1);

  const int64_t offset = file_.size();
  const std::vector<uint8_t> directory = tags_.bytes(uint32_t(offset), layout_.big_endian);
  if (offset + int64_t(directory.size()) > kLargestFile) return false;
  file_.append(directory.data(), directory.size());
  std::vector<uint8_t> pointer;
  TiffBytes(layout_.big_endian, pointer).put_long(uint32_t(offset));
  // Comes last, so that the header points to a directory only once that has been appended.
  file_.overwrite(kDirectoryPointer, pointer);
  return true;
}

}  // namespace rip::plugin::tiffout
