// Page-buffer files.
#include "core/pagedev/buffers/page_buffer.h"

#include <algorithm>
#include <utility>

#include "core/pagedev/buffers/band_compression.h"
#include "core/pagedev/buffers/page_header.h"

namespace rip {

// ---------------------------------------------------------------- opening and closing

namespace {

// Keeps a page's description, its band table and its bands in one file, addressed by band number.
// An existing file has its header read at open and its table at first need; a new one gets both
// with the first set_page, which must come before the bands. Band data goes to the file as it
// comes, but the changed table stays in memory until close writes it in one go with the header. A
// failed band write is kept in failure_, and close then leaves the front of the file alone.
constexpr size_t kLongestHeader = 4 << 20;

}  // namespace

DeviceError PageBuffer::open(device_entry* device, const std::string& name, int32_t flags) {
  device_ = device;
  name_ = name;
  flags_ = flags;
  // What it has written it also reads back.
  int32_t file_flags = writes() ? (flags & ~kOpenWrite) | kOpenBoth : flags;
  DeviceError error = file_.open(device, name, file_flags);
  if (error != DeviceError::none || creates()) return error;
  error = read_header();
  // A file of another version is only read from here on: writes() becomes false, and set_page and
  // begin_write answer invalidaccess.
  if (version_ != PageHeader::kVersion) flags_ = kOpenRead;
  return error;
}

DeviceError PageBuffer::read_header() {
  int64_t file_size = 0;
  DeviceError error = file_.size(file_size);
  std::string text;
  size_t marker = std::string::npos;
  // Reads on in pieces of 8192 bytes until the end mark turns up; a file that ends before it, or
  // has none within about 4 MiB, is refused.
  while (error == DeviceError::none && marker == std::string::npos) {
    constexpr size_t kPiece = 8192;
    size_t start = text.size(), left = static_cast<size_t>(file_size) - start;
    if (left == 0 || start > kLongestHeader) return DeviceError::ioerror;
    text.resize(start + std::min(left, kPiece));
    error = file_.read(static_cast<int64_t>(start),
                       {reinterpret_cast<uint8_t*>(&text[start]), text.size() - start});
    // The search steps back by the length of the mark, so that one split between two pieces is
    // still found.
    marker = text.find(kPageHeaderEnd, start - std::min(start, kPageHeaderEnd.size()));
  }
  if (error != DeviceError::none) return error;
  header_area_ = static_cast<int64_t>(marker + kPageHeaderEnd.size());
  text.resize(marker);
  described_ = parse_page_header(text, page_, version_);
  return described_ ? DeviceError::none : DeviceError::ioerror;
}

// A band of run lines that was begun and not finished counts as a failure. After a failure the
// front is not written, but the file is closed all the same, and the first error is the answer.
DeviceError PageBuffer::close(bool sync) {
  DeviceError error =
      run_band_ >= 0 && failure_ == DeviceError::none ? DeviceError::ioerror : failure_;
  // In a file that is in use already, what the table will point to must be there before it.
  if (error == DeviceError::none && table_changed_ && !creates()) error = file_.sync();
  if (error == DeviceError::none && (header_changed_ || table_changed_)) error = write_front();
  // The page may be queued from now on, and must be there after a power cut as well.
  if (error == DeviceError::none && writes() && sync) error = file_.sync();
  DeviceError closed = file_.close();
  return error == DeviceError::none ? closed : error;
}

DeviceError PageBuffer::abort() {
  DeviceError error = file_.close();
  if (creates() && device_->type->delete_file(device_, name_.c_str()) < 0) {
    return device_->type->last_error(device_);
  }
  return error;
}

// ---------------------------------------------------------------- the header

DeviceError PageBuffer::set_page(const PageDescription& page) {
  if (!writes()) return DeviceError::invalidaccess;
  // The table of a file that is there stays as long as it is.
  if (described_ && page.header.max_band != page_.header.max_band) return DeviceError::ioerror;
  page_ = page;
  header_changed_ = described_;
  return described_ ? DeviceError::none : create_header();
}

DeviceError PageBuffer::create_header() {
  if (page_.header.max_band < 0) return DeviceError::ioerror;
  // The table is made here instead of read, so it counts as loaded; its empty entries are on disk
  // before the first band is.
  described_ = table_loaded_ = table_changed_ = true;
  table_.bands.assign(static_cast<size_t>(page_.header.max_band), {});
  header_area_ = static_cast<int64_t>(page_header_area(format_page_header(page_)));
  end_ = bands_start();
  return write_front();
}

// Header and table in one go, so that a program that is killed leaves the old ones or the new.
DeviceError PageBuffer::write_front() {
  std::string text = format_page_header(page_);
  // The text and its end mark must fit in front of the table. If they don't, the table moves back,
  // and the bands in its way move first.
  if (text.size() + kPageHeaderEnd.size() > static_cast<size_t>(header_area_)) {
    DeviceError error = grow_header(static_cast<int64_t>(page_header_area(text)));
    if (error != DeviceError::none) return error;
  }
  text.resize(static_cast<size_t>(header_area_) - kPageHeaderEnd.size(), ' ');
  text += kPageHeaderEnd;
  std::vector<uint8_t> front(text.begin(), text.end());
  // A table that was not loaded has neither changed nor moved, since grow_header loads it; the one
  // on disk stays.
  if (table_loaded_) table_.append_to(front);
  return file_.write(0, front);
}

DeviceError PageBuffer::grow_header(int64_t area) {
  // The table is read from behind the old header area, so it must be loaded before header_area_
  // changes.
  DeviceError error = load_table();
  if (error != DeviceError::none) return error;
  header_area_ = area;
  end_ = std::max(end_, bands_start());
  for (StoredBand* band : table_.in_order()) {
    if (band->position >= bands_start()) break;
    error = move_band(*band, table_.find_space(bands_start(), end_, band->bytes));
    if (error != DeviceError::none) return error;
  }
  // write_front is about to overwrite the old places of these bands, so their copies must be on
  // disk first.
  return file_.sync();
}

// ---------------------------------------------------------------- the band table

int64_t PageBuffer::bands_start() const {
  return header_area_ + int64_t{page_.header.max_band} * int64_t{BandTable::kBytesOnDisk};
}

DeviceError PageBuffer::load_table() {
  if (table_loaded_) return DeviceError::none;
  int64_t file_size = 0;
  DeviceError error = file_.size(file_size);
  if (error != DeviceError::none) return error;
  // Before the number of bands sizes anything.
  if (page_.header.max_band < 0 || bands_start() > file_size) return DeviceError::ioerror;
  std::vector<uint8_t> data(static_cast<size_t>(bands_start() - header_area_));
  error = file_.read(header_area_, data);
  if (error != DeviceError::none) return error;
  table_.read(data);
  if (!table_is_sound(file_size)) return DeviceError::ioerror;
  end_ = file_size;
  // Nothing records whether the file has gaps, so they are assumed, and store asks find_space
  // instead of just appending.
  table_loaded_ = has_gaps_ = true;
  return DeviceError::none;
}

bool PageBuffer::table_is_sound(int64_t file_size) const {
  for (size_t i = 0; i < table_.bands.size(); ++i) {
    const StoredBand& band = table_.bands[i];
    BandShape shape;
    if (!band.bytes) continue;
    // Run data comes in units of 4 bytes and is not compressed; a raster band may not take more
    // than its raw size. The end is tested by subtraction, as position plus bytes could overflow
    // with a damaged table.
    if (!band_shape(static_cast<int64_t>(i), shape) ||
        (has_runs() ? band.bytes % 4 || band.compressed : band.bytes > shape.bytes) ||
        band.position < bands_start() || band.position > file_size - band.bytes) {
      return false;
    }
  }
  return true;
}

DeviceError PageBuffer::move_band(StoredBand& band, int64_t position) {
  std::vector<uint8_t> data(band.bytes);
  DeviceError error = file_.read(band.position, data);
  if (error == DeviceError::none) error = file_.write(position, data);
  band.position = position;
  end_ = std::max(end_, position + band.bytes);
  return error;
}

// Closes all gaps.
DeviceError PageBuffer::compact() {
  int64_t position = bands_start();
  for (StoredBand* band : table_.in_order()) {
    // Bands move only towards the front, and in order, so none runs over one that is still to be
    // moved. With the start at 1000 and bands of 100 bytes at 1000 and 1500, the second moves to
    // 1100 and end_ becomes 1200.
    if (band->position > position) {
      DeviceError error = move_band(*band, position);
      if (error != DeviceError::none) return error;
    }
    position = band->position + band->bytes;
  }
  end_ = position;
  return DeviceError::none;
}

// ---------------------------------------------------------------- bands

bool PageBuffer::band_shape(int64_t band, BandShape& shape) const {
  const PageHeader& page = page_.header;
  if (band < 0 || band >= page.max_band || page.band_height < 1 || page.bytes_in_line < 1 ||
      page.num_channels < 1) {
    return false;
  }
  // Style 4 numbers the bands of one channel after those of another; in style 3 a band holds the
  // lines of all channels. With 4 channels in style 4, 12 bands of 100 lines and a height of 250,
  // each channel has 3 bands, so band 5 is the third of its channel and has 250 - 200 = 50 lines.
  int64_t planes = page.interleaving_style == 4 ? page.num_channels : 1;
  int64_t channels = page.interleaving_style == 3 ? page.num_channels : 1;
  int64_t bands = page.max_band / planes;
  // Fails as well when there are fewer bands than planes, so the remainder below is never taken by
  // zero.
  if (bands * planes != page.max_band) return false;
  int64_t lines =
      std::min<int64_t>(page.band_height, page.image_height - (band % bands) * page.band_height);
  int64_t bytes = lines * channels * page.bytes_in_line;
  if (lines < 1 || lines * channels > INT32_MAX || bytes > INT32_MAX) return false;
  shape = {static_cast<int32_t>(lines * channels), static_cast<size_t>(bytes)};
  return true;
}

DeviceError PageBuffer::read_band(int64_t band, std::span<uint8_t> data, size_t& got) {
  if (creates() && !described_) return DeviceError::ioerror;
  DeviceError error = load_table();
  if (error != DeviceError::none) return error;
  BandShape shape;
  if (!band_shape(band, shape)) return DeviceError::ioerror;
  const StoredBand& stored = table_.bands[static_cast<size_t>(band)];
  const PageHeader& page = page_.header;
  if (has_runs()) {
    got = shape.bytes;
    return expansion_ && data.size() >= got ? expand_band(band, data.first(got))
                                            : DeviceError::ioerror;
  }
  // Unless decodes_quietly_ is set, a band meant for a plug-in is handed out coded, as it lies in
  // the file, and got is its coded size.
  bool decode = stored.compressed &&
                (decodes_quietly_ || (page.compressed >= 0 && page.plugin_decompression < 0));
  if (data.size() < (decode ? shape.bytes : stored.bytes)) return DeviceError::ioerror;

  got = stored.bytes;
  if (got == 0) {
    std::fill_n(data.begin(), std::min(data.size(), shape.bytes), uint8_t{0});
    return DeviceError::none;
  }
  if (!decode) return file_.read(stored.position, data.first(got));
  scratch_.resize(std::max(scratch_.size(), got));
  std::span<uint8_t> coded(scratch_.data(), got);
  error = file_.read(stored.position, coded);
  if (error != DeviceError::none) return error;
  got = shape.bytes;
  auto row_bytes = static_cast<size_t>(page.bytes_in_line);
  const auto decompress = decodes_quietly_ ? decompress_quietly : decompress1PageBuffer;
  return decompress(coded, row_bytes, data.first(got)) ? DeviceError::none : DeviceError::ioerror;
}

bool PageBuffer::is_decoded_raster() const {
  const PageHeader& page = page_.header;
  return described_ && !has_runs() && page.compressed >= 0 && page.plugin_decompression < 0;
}

bool PageBuffer::stored_bands(std::span<const StoredBand>& bands) {
  const bool loaded = load_table() == DeviceError::none;
  bands = table_.bands;
  return loaded;
}

DeviceError PageBuffer::begin_write(int64_t band, BandShape& shape) {
  if (!writes()) return DeviceError::invalidaccess;
  if (!described_) return DeviceError::ioerror;
  DeviceError error = load_table();
  if (error != DeviceError::none) return error;
  return band_shape(band, shape) && !has_runs() ? DeviceError::none : DeviceError::ioerror;
}

DeviceError PageBuffer::write_band(int64_t band, std::span<const uint8_t> data) {
  BandShape shape;
  if (DeviceError error = begin_write(band, shape); error != DeviceError::none) return error;
  // A whole band may stand for the last and shorter one; more would be another page's.
  if (data.size() < shape.bytes || std::cmp_greater(data.size(), page_.header.bytes_in_band)) {
    return DeviceError::ioerror;
  }
  data = data.first(shape.bytes);
  std::span<const uint8_t> coded = compress(data);
  bool compressed = !coded.empty();
  if (!compressed) coded = data;

  return store(table_.bands[static_cast<size_t>(band)], coded, compressed);
}

std::optional<BandCoding> PageBuffer::coding() const {
  return band_coding(static_cast<size_t>(page_.header.bytes_in_line), compression_ratio());
}

DeviceError PageBuffer::write_coded(int64_t band, const CodedBand& coded) {
  BandShape shape;
  if (DeviceError error = begin_write(band, shape); error != DeviceError::none) return error;
  const size_t size = coded.bytes.size();
  // Coded bytes may not outgrow the raster, or table_is_sound would refuse the file later; raw
  // bytes must match it exactly.
  if (coded.compressed ? size > shape.bytes : size != shape.bytes) return DeviceError::ioerror;
  return store(table_.bands[static_cast<size_t>(band)], coded.bytes, coded.compressed);
}

DeviceError PageBuffer::store(StoredBand& band, std::span<const uint8_t> data, bool compressed) {
  has_gaps_ |= band.bytes > 0;
  // Without bytes the band gives up its old place, so the room can be used again.
  band.bytes = 0;
  auto bytes = static_cast<uint32_t>(data.size());
  int64_t position = has_gaps_ ? table_.find_space(bands_start(), end_, bytes) : end_;
  // The limit is reckoned from the raster, so it does not hold for pages of run lines. After
  // compact, end_ is the first byte behind all bands.
  if (!has_runs() && position + bytes > largest_size()) {
    failure_ = compact();
    position = end_;
  }
  if (failure_ == DeviceError::none) failure_ = file_.write(position, data);
  // The disk works while the page is painted, and little is left for it when the file is closed.
  constexpr int64_t kSyncStep = 1 << 20;
  // True when the band crosses a multiple of 1 MiB: 100000 bytes at position 1000000 lead from
  // step 0 to step 1.
  if (creates() && position / kSyncStep < (position + bytes) / kSyncStep) file_.begin_sync();
  band = {position, bytes, compressed};
  end_ = std::max(end_, position + bytes);
  table_changed_ = true;
  return failure_;
}

double PageBuffer::compression_ratio() const {
  // 0 stands for no compression, as with the ratio_ of -1 that a buffer starts with; a ratio above
  // 1 counts as 1.
  return page_.header.compressed >= 0 && ratio_ > 0 ? std::min(ratio_, 1.0) : 0;
}

// Into the scratch memory; nothing when the band is better stored as it is.
std::span<const uint8_t> PageBuffer::compress(std::span<const uint8_t> band) {
  if (compression_ratio() == 0) return {};
  const size_t capacity = BandCoding{.ratio = compression_ratio()}.capacity(band.size());
  // The memory only grows, and the result lies in it until the next compress or decoding read.
  scratch_.resize(std::max(scratch_.size(), capacity));
  auto row_bytes = static_cast<size_t>(page_.header.bytes_in_line);
  auto length = compress1PageBuffer(band, row_bytes, {scratch_.data(), capacity});
  return {scratch_.data(), length.value_or(0)};
}

// Bands that are written again and again leave gaps; from here on they are closed.
int64_t PageBuffer::largest_size() const {
  const PageHeader& page = page_.header;
  // Reckoned in double, as the product could be too large for 32 bits. 1000 lines of 500 bytes in
  // 4 channels are 2000000 bytes, so the limit lies about 2600000 bytes behind bands_start.
  double raster = double(page.image_height) * page.bytes_in_line * page.num_channels;
  return bands_start() + static_cast<int64_t>(1.3 * raster);
}

DeviceError PageBuffer::stored_bytes(int64_t& bytes) {
  DeviceError error = load_table();
  bytes = table_.stored_bytes();
  return error;
}

}  // namespace rip
