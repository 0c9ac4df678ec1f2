// Blocks of run lines to and from a file.
#include "core/pagedev/buffers/run_bands.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace rip {
namespace {

// Moves bands of run lines between a file and memory as words, each block being a link and its
// record. The reader keeps a stretch of the band in a buffer and hands out spans of it; the writer
// gathers blocks and appends them behind the band's position when its buffer is full. For a later
// pass the writer runs a reader of its own over the earlier band and puts each stored line before
// that line's new runs, so lines have to be added in stored order. Both begin with start, and
// finish writes what is left.
static_assert(std::endian::native == std::endian::little, "words go to the file as they are");

constexpr size_t kBufferWords = 32768;
constexpr size_t kReadWords = 65536;  // each read costs more than it copies
constexpr DeviceError kFine = DeviceError::none;

std::span<const uint8_t> bytes_of(const std::vector<uint32_t>& words) {
  return {reinterpret_cast<const uint8_t*>(words.data()), words.size() * 4};
}

}  // namespace

void RunBandReader::start(DeviceFile& file, const StoredBand& band) {
  file_ = &file;
  position_ = band.position;
  left_ = band.bytes / 4;
  unread_ = {};
  line_ = nullptr;
}

// Moves the unread words to the front and reads on behind them, so that a block lies in one piece.
// With 10 words kept and 100000 left it reads 65526. Earlier spans, and the start noted for the
// line, no longer hold after that.
DeviceError RunBandReader::fill(size_t words) {
  const size_t kept = unread_.size();
  if (kept >= words) return kFine;
  if (kept + left_ < words) return DeviceError::ioerror;
  buffer_.resize(kReadWords);
  line_ = nullptr;
  std::ranges::copy(unread_, buffer_.begin());
  const size_t count = std::min(left_, kReadWords - kept);
  unread_ = {buffer_.data(), kept + count};
  const DeviceError error =
      file_->read(position_, {reinterpret_cast<uint8_t*>(&buffer_[kept]), count * 4});
  position_ += int64_t(count * 4);
  left_ -= count;
  return error;
}

DeviceError RunBandReader::next_block(uint32_t& link, std::span<uint32_t>& record) {
  if (const DeviceError error = fill(2); error != kFine) return error;
  // The upper half of the header counts the record's bytes, header included: 8 there means 2
  // words, or 3 with the link. The second fill may move the words, so link and record are taken
  // only after it.
  const size_t bytes = unread_[1] >> 16, words = bytes / 4;
  if (bytes % 4 || words < 1 || words >= kRunBlockWords) return DeviceError::ioerror;
  if (const DeviceError error = fill(1 + words); error != kFine) return error;
  link = unread_[0];
  record = unread_.subspan(1, words);
  unread_ = unread_.subspan(1 + words);
  return kFine;
}

std::span<const uint32_t> RunBandReader::line() const {
  return line_ ? std::span(line_, size_t(unread_.data() - line_)) : std::span<const uint32_t>();
}

// Looks only at words already in the buffer. A line that reaches beyond them counts as different
// and is read in the usual way.
bool RunBandReader::skip(std::span<const uint32_t> words) {
  if (words.empty() || words.size() > unread_.size() ||
      std::memcmp(words.data(), unread_.data(), words.size_bytes()) != 0) {
    return false;
  }
  unread_ = unread_.subspan(words.size());
  return true;
}

void RunBandWriter::start(DeviceFile& file, int64_t position, const StoredBand& earlier) {
  file_ = &file;
  position_ = position;
  written_ = lines_ = 0;
  within_line_ = false;
  has_earlier_ = earlier.bytes > 0;
  earlier_.start(file, earlier);
  buffer_.clear();
  buffer_.reserve(kBufferWords);
}

DeviceError RunBandWriter::flush() {
  const std::span<const uint8_t> bytes = bytes_of(buffer_);
  // The band's size is kept in 32 bits, so this is tested before the write.
  if (written_ + std::ssize(bytes) > INT32_MAX) return DeviceError::limitcheck;
  const DeviceError error = file_->write(position_ + written_, bytes);
  written_ += std::ssize(bytes);
  buffer_.clear();
  return error;
}

DeviceError RunBandWriter::put(uint32_t link, std::span<const uint32_t> record) {
  if (buffer_.size() + 1 + record.size() > kBufferWords) {
    if (const DeviceError error = flush(); error != kFine) return error;
  }
  buffer_.push_back(link);
  buffer_.insert(buffer_.end(), record.begin(), record.end());
  return kFine;
}

DeviceError RunBandWriter::copy_earlier_line() {
  DeviceError error = kFine;
  for (uint32_t link = kLineGoesOn; link && error == kFine;) {
    std::span<uint32_t> record;
    if ((error = earlier_.next_block(link, record)) != kFine) break;
    // New runs follow, so the end mark must not stay in the middle of the joined line.
    if (!link && record.size() > 1 && record.back() == kRunEnd) record.back() = kRunFiller;
    error = put(link ? link : kLineGoesOn, record);
  }
  return error;
}

DeviceError RunBandWriter::add(const RunChain& line, bool complete) {
  DeviceError error = has_earlier_ && !within_line_ ? copy_earlier_line() : kFine;
  if (error != kFine) return error;
  // Where a block lay in its pool must not show in the file.
  constexpr uint32_t kMoreBlocks = 2;
  const bool whole = line.for_blocks([&](uint32_t link, std::span<const uint32_t> record) {
    // For a complete line of three blocks the links are 2, 2, 0; for a part of a line they are 2,
    // 2, 1.
    error = put(link ? kMoreBlocks : complete ? 0 : kLineGoesOn, record);
    return error == kFine;
  });
  within_line_ = !complete;
  lines_ += complete;
  // The walk also stops when put fails, and then that error counts; without one, the chain itself
  // was unsound.
  return whole || error != kFine ? error : DeviceError::ioerror;
}

std::span<const uint8_t> RunBandWriter::unwritten() const {
  return written_ ? std::span<const uint8_t>() : bytes_of(buffer_);
}

DeviceError RunBandWriter::finish(StoredBand& band) {
  const DeviceError error = flush();
  if (error == kFine) band = {position_, uint32_t(written_), false};
  return error;
}

}  // namespace rip
