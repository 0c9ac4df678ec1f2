// Reads page-buffer files.
#include "tests/tools/page_buffer_reader.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <stdexcept>

namespace {

[[noreturn]] void fail(const std::string& what) {
  throw std::runtime_error("page buffer: " + what);
}

// Must match byte for byte, with its line ends, because the band table starts directly behind the
// last of them.
const std::string kMarker =
    "\n%%PGBEndHeader: *** DO NOT ALTER THIS COMMENT (OR ANYTHING BEYOND IT) ***\n\npgbimage\n";

// ---------------------------------------------------------------- the header's text

// The keys of the outer dictionary with their values as they stand; lists are left out.
class HeaderText {
 public:
  // Holds only a reference, so the text must outlive this object. The position only moves forward,
  // so keys() and screens() each need an object of their own.
  explicit HeaderText(const std::string& text) : text_(text) {}

  // Depth 1 is the inside of the outer dictionary, where names and values take turns. "<<
  // /ImageWidth 1200 /Margins [1 2] /RunLength true >>" gives ImageWidth as "1200" and RunLength
  // as "true". Values stay text, and a key that comes twice keeps the last one.
  std::map<std::string, std::string> keys() {
    std::map<std::string, std::string> found;
    std::string key;
    int depth = 0;
    for (std::string token = next(); !token.empty(); token = next()) {
      if (token == "<<" || token == "[") {
        ++depth;
        // Forgets the key whose value is this list or dictionary; otherwise the next name behind
        // it would be taken for its value.
        key.clear();
      } else if (token == ">>" || token == "]") {
        --depth;
      } else if (depth != 1) {
        continue;
      } else if (key.empty() && token[0] == '/') {
        key = token.substr(1);
      } else {
        found[key] = token;
        key.clear();
      }
    }
    return found;
  }

  // Skips to /RleScreens and reads up to the first "]" behind it; each "<<" starts a new screen.
  // Without that key the first loop uses up the text and the result is empty.
  std::vector<PageBufferReader::Screen> screens() {
    std::vector<PageBufferReader::Screen> found;
    for (std::string token = next(); !token.empty() && token != "/RleScreens";) token = next();
    for (std::string token = next(); !token.empty() && token != "]"; token = next()) {
      if (token == "<<") found.emplace_back();
      if (found.empty()) continue;
      if (token[0] == '(') found.back().name = token.substr(1);
      if (token == "/RleIndex") found.back().index = std::atoi(next().c_str());
      if (token == "/RleColor") found.back().channel = std::atoi(next().c_str());
    }
    return found;
  }

 private:
  std::string next() {
    while (at_ < text_.size() && std::isspace(static_cast<unsigned char>(text_[at_]))) ++at_;
    // An empty token means the end of the text, and the callers' loops stop on it.
    if (at_ == text_.size()) return {};
    if (text_[at_] == '(') return string();
    // The first character is taken unseen, so the slash that opens a name does not end it, while
    // the next slash does: "/A/B" is two tokens.
    size_t start = at_++;
    char first = text_[start];
    if (first == '[' || first == ']') return text_.substr(start, 1);
    if (first == '<' || first == '>') return text_.substr(start, ++at_ - start);
    while (at_ < text_.size() && !std::strchr(" \t\r\n[]<>(/", text_[at_])) ++at_;
    return text_.substr(start, at_ - start);
  }

  // With the opening parenthesis, which tells it from other values.
  std::string string() {
    // Even an empty string yields "(", so it is never mistaken for the end of the text.
    std::string value = "(";
    int depth = 1;
    for (++at_; at_ < text_.size(); ++at_) {
      char c = text_[at_];
      if (c == '\\' && at_ + 1 < text_.size()) {
        // An escaped character is kept without its backslash and does not count as nesting:
        // "(a\)b(c))" gives "(a)b(c)".
        c = text_[++at_];
      } else if (c == '(') {
        ++depth;
      } else if (c == ')' && --depth == 0) {
        ++at_;
        break;
      }
      value += c;
    }
    return value;
  }

  const std::string& text_;
  size_t at_ = 0;
};

// ---------------------------------------------------------------- compressed bands

class Bytes {
 public:
  explicit Bytes(const std::vector<uint8_t>& data) : data_(data) {}
  int take() {
    if (at_ == data_.size()) fail("a compressed band ends too early");
    return data_[at_++];
  }
  int take_word() {
    // The low byte is read in a statement of its own, because C++ does not fix which side of | is
    // evaluated first.
    int low = take();
    return low | take() << 8;
  }

 private:
  const std::vector<uint8_t>& data_;
  size_t at_ = 0;
};

// Control words below 0x8000 announce control + 1 words to copy, and those above it one word to
// repeat: 0x8001 stands for 3 times, 0xFFFF for 32769. 0x8000 itself ends the band. The byte
// behind the mode is skipped, so the words start at offset 2.
void decode_words(Bytes& in, std::vector<uint8_t>& out) {
  in.take();
  auto put = [&](int word) {
    out.push_back(static_cast<uint8_t>(word));
    out.push_back(static_cast<uint8_t>(word >> 8));
  };
  for (int control = in.take_word(); control != 0x8000; control = in.take_word()) {
    if (control < 0x8000) {
      for (int i = 0; i <= control; ++i) put(in.take_word());
    } else {
      int word = in.take_word();
      for (int i = 0; i < control - 32766; ++i) put(word);
    }
  }
}

// Yields `count` bytes. Each mask covers up to eight of them, lowest bit first: a set bit takes a
// byte from the input, a clear one gives zero. With a count of 3, the mask 101 and the bytes A and
// B, the result is A 0 B.
void decode_sparse(Bytes& in, std::vector<uint8_t>& out, int count) {
  while (count > 0) {
    int mask = in.take();
    for (int bit = 0; bit < 8 && count > 0; ++bit, --count) {
      out.push_back(static_cast<uint8_t>(mask >> bit & 1 ? in.take() : 0));
    }
  }
}

// The code's range selects the action, and 0xFF ends the band. Code 40 lies in the second group of
// 38: 40 % 38 + 3 is 5 zeros, and 40 / 38 + 1 is 2 bytes to copy.
void decode_bytes(Bytes& in, std::vector<uint8_t>& out) {
  auto run = [&](int count, int value) {
    out.insert(out.end(), static_cast<size_t>(count), static_cast<uint8_t>(value));
  };
  auto copy = [&](int count) {
    while (count-- > 0) out.push_back(static_cast<uint8_t>(in.take()));
  };
  for (int code = in.take(); code != 0xFF; code = in.take()) {
    if (code <= 0x71) {
      // Three groups of 38 codes for runs of 3 to 40 zeros and 1, 2 or 3 bytes behind them.
      run(code % 38 + 3, 0);
      copy(code / 38 + 1);
    } else if (code <= 0x97) {
      run(code - 0x72 + 3, 0xFF);
      copy(1);
    } else if (code <= 0xC8) {
      decode_sparse(in, out, code - 0x97);
    } else if (code <= 0xF9) {
      copy(code - 0xC8);
    } else if (code == 0xFA) {
      fail("a band has a code that does not exist");
    } else {
      // 0xFB and 0xFC are long runs of zeros, 0xFD and 0xFE of 0xFF; the first of each pair has
      // its count in a byte, the second in a word.
      int count = code == 0xFB || code == 0xFD ? in.take() : in.take_word();
      run(count, code >= 0xFD ? 0xFF : 0);
    }
  }
}

}  // namespace

// ---------------------------------------------------------------- the file

PageBufferReader::PageBufferReader(const std::string& path) : file_(path, std::ios::binary) {
  if (!file_) fail("cannot open " + path);
  file_.seekg(0, std::ios::end);
  file_size_ = file_.tellg();
  // The order matters: the header gives the keys and the place of the table, check_numbers makes
  // numbers of the keys, and read_table relies on both. All of them read through read_bytes or its
  // results, which needs file_size_.
  read_header();
  check_numbers();
  read_table();
}

std::vector<uint8_t> PageBufferReader::read_bytes(int64_t position, size_t size) {
  if (position < 0 || position + static_cast<int64_t>(size) > file_size_) fail("cut short");
  std::vector<uint8_t> data(size);
  file_.seekg(position);
  if (!file_.read(reinterpret_cast<char*>(data.data()), static_cast<std::streamsize>(size))) {
    fail("cannot be read");
  }
  return data;
}

void PageBufferReader::read_header() {
  // The whole marker must lie within the first 4 MiB, or the header counts as having no end.
  constexpr int64_t kMost = 1 << 22;
  std::vector<uint8_t> start = read_bytes(0, static_cast<size_t>(std::min(file_size_, kMost)));
  std::string text(start.begin(), start.end());
  size_t marker = text.find(kMarker);
  if (marker == std::string::npos) fail("the header has no end");
  table_position_ = static_cast<int64_t>(marker + kMarker.size());
  // Cut off here so that the binary table behind the header is not read as tokens.
  text.resize(marker);
  keys_ = HeaderText(text).keys();
  screens_ = HeaderText(text).screens();
}

const std::string& PageBufferReader::text(const char* key) const {
  auto found = keys_.find(key);
  if (found == keys_.end()) fail(std::string("the header lacks /") + key);
  return found->second;
}

int PageBufferReader::number(const char* key) const {
  return std::atoi(text(key).c_str());
}

bool PageBufferReader::holds_light() const {
  // Strings keep their opening parenthesis but not the closing one, hence "(DeviceRGB".
  // ColorantFamily is looked up only for three channels in style 3, so other files may lack it.
  return channels_ == 3 && (style_ == 2 || (style_ == 3 && text("ColorantFamily") == "(DeviceRGB"));
}

void PageBufferReader::check_numbers() {
  if (number("PageHeaderVersion") != 17) fail("not of this version");
  width_ = number("ImageWidth");
  height_ = number("ImageHeight");
  channels_ = number("NumChannels");
  depth_ = number("RasterDepth");
  style_ = number("InterleavingStyle");
  line_bytes_ = number("BytesInLine");
  band_height_ = number("BandHeight");
  run_length_ = text("RunLength") == "true";
  // bands_ stays empty then, so no line may be asked for.
  if (width_ == 0 && height_ == 0) return;  // an inserted sheet has no raster
  if (width_ < 1 || height_ < 1 || band_height_ < 1 || channels_ < 1 || channels_ > 1024 ||
      (depth_ != (run_length_ ? 10 : 1) && depth_ != 8)) {
    fail("no raster has such numbers");
  }
  // A line holds all channels only in style 2; otherwise it belongs to one. The product is made in
  // 64 bits so that it cannot overflow an int before the check.
  int64_t bits = int64_t{width_} * depth_ * (style_ == 2 ? channels_ : 1);
  // Run-length files give the line length as if each pixel took one byte, whatever their depth and
  // channels.
  if (run_length_) bits = int64_t{width_} * 8;
  // Lines are filled up to whole 32-bit words: 1201 pixels of one bit need 38 words, which is 152
  // bytes.
  if (line_bytes_ != (bits + 31) / 32 * 4) fail("lines of a wrong length");
  int planes = style_ == 4 ? channels_ : 1;
  // Rounds up, as the last band may be shorter: 1000 lines in bands of 256 make 4. In style 4 each
  // channel has that many bands of its own.
  bands_in_plane_ = (height_ + band_height_ - 1) / band_height_;
  if (number("MaxBand") != planes * bands_in_plane_) fail("a wrong number of bands");
  // One loaded band per plane, so that reading a line channel by channel does not push out the
  // bands of the others.
  bands_.resize(static_cast<size_t>(planes));
}

void PageBufferReader::read_table() {
  auto count = static_cast<size_t>(number("MaxBand"));
  // First come all sizes, 4 bytes each, then all positions, 8 bytes each with the low word first.
  // With two bands the positions start at byte 8.
  std::vector<uint8_t> table = read_bytes(table_position_, 12 * count);
  auto word = [&](size_t at) {
    return table[at] | uint32_t{table[at + 1]} << 8 | uint32_t{table[at + 2]} << 16 |
           uint32_t{table[at + 3]} << 24;
  };
  for (size_t i = 0; i < count; ++i) {
    sizes_.push_back(word(4 * i));
    size_t at = 4 * count + 8 * i;
    positions_.push_back(static_cast<int64_t>(uint64_t{word(at + 4)} << 32 | word(at)));
  }
}

void PageBufferReader::load(Band& band, int64_t number) {
  if (band.number == number) return;
  // The last band of a plane holds only what is left: with 1000 lines in bands of 256, band 3 has
  // 232.
  int64_t lines = std::min(band_height_, height_ - number % bands_in_plane_ * band_height_);
  if (style_ == 3) lines *= channels_;
  auto size = static_cast<size_t>(lines * line_bytes_);
  auto index = static_cast<size_t>(number);
  band.number = number;
  band.lines.clear();
  // The lowest bit of a size is a flag for compression and not part of the length. A length of
  // zero stands for a band that is all zeros.
  uint32_t stored = sizes_[index] & ~1u;
  if (stored == 0) {
    band.lines.assign(size, 0);
    return;
  }
  std::vector<uint8_t> data = read_bytes(positions_[index], stored);
  if (!(sizes_[index] & 1)) {
    band.lines = std::move(data);
  } else {
    Bytes in(data);
    int mode = in.take();
    if (mode != 0 && mode != 7) fail("compressed in an unknown way");
    mode == 0 ? decode_words(in, band.lines) : decode_bytes(in, band.lines);
    // Each line is stored as its difference from the one above.
    auto above = static_cast<size_t>(line_bytes_);
    // Has to run from the top down, since the line above must already be restored when it is used.
    for (size_t i = above; i < band.lines.size(); ++i) band.lines[i] ^= band.lines[i - above];
  }
  // Guards line(), which computes its offsets without looking at the size.
  if (band.lines.size() != size) fail("a band of the wrong size");
}

const uint8_t* PageBufferReader::line(int y, int channel) {
  int64_t plane = style_ == 4 ? channel : 0;
  int64_t line = y % band_height_;
  Band& band = bands_[static_cast<size_t>(plane)];
  // Must come before the step for style 3, which takes the lines per channel from the loaded size
  // and so also fits a short last band.
  load(band, plane * bands_in_plane_ + y / band_height_);
  // With style 3 a band has the lines of one channel behind those of another.
  if (style_ == 3)
    line += channel * (static_cast<int64_t>(band.lines.size()) / line_bytes_ / channels_);
  return &band.lines[static_cast<size_t>(line * line_bytes_)];
}

// The words of a line's blocks, each of which has a link and a header before them.
static std::vector<uint32_t> take_run_line(const std::vector<uint8_t>& band, size_t& at) {
  // Moves the caller's `at`, so the next call goes on with the next line.
  auto take = [&] {
    if (at + 4 > band.size()) fail("a band of run lines ends too early");
    at += 4;
    return band[at - 4] | uint32_t{band[at - 3]} << 8 | uint32_t{band[at - 2]} << 16 |
           uint32_t{band[at - 1]} << 24;
  };
  std::vector<uint32_t> words;
  // The link only tells whether another block of this line follows; the blocks are read one behind
  // the other.
  for (uint32_t link = 1; link != 0;) {
    link = take();
    const uint32_t header = take(), bytes = header >> 16;
    if ((header & 0xFF) != 4 || bytes < 4 || bytes > 1032 || bytes % 4) fail("no block is so");
    // The length in the header counts the header word itself, so 12 bytes leave two words.
    for (uint32_t i = 1; i < bytes / 4; ++i) words.push_back(take());
  }
  return words;
}

const RunLineDecoder& PageBufferReader::read_runs(int y, int frame) {
  Band& band = bands_[static_cast<size_t>(frame)];
  if (!band.runs) {
    band.runs.emplace(width_, style_ == 4 ? 1 : channels_, depth_, style_ == 2);
    for (const Screen& screen : screens_)
      band.runs->channel_of_screen[screen.index] = screen.channel;
  }
  const int64_t number = frame * bands_in_plane_ + y / band_height_;
  // Run lines differ in length, so a line is reached only by going through those before it. If
  // next_line is y + 1, the decoder still holds line y and nothing is read; for an earlier line
  // the band starts over.
  if (band.number != number || band.next_line > y + 1) {
    band.number = number;
    band.lines = read_bytes(positions_[size_t(number)], sizes_[size_t(number)]);
    band.at = 0;
    // The band's first line: for y = 600 and bands of 256 it is 512, and the loop then decodes 512
    // to 600.
    band.next_line = static_cast<int>(y - y % band_height_);
  }
  for (; band.next_line <= y; ++band.next_line) {
    band.runs->decode(band.lines.empty() ? std::vector<uint32_t>{5}
                                         : take_run_line(band.lines, band.at));
  }
  return *band.runs;
}

void PageBufferReader::read_run_samples(int y, std::vector<uint8_t>& samples) {
  const int paper = holds_light() ? 255 : 0;
  for (int channel = 0; channel < channels_; ++channel) {
    // Outside style 4, the calls after the first find the line decoded already.
    const RunLineDecoder& runs = read_runs(y, style_ == 4 ? channel : 0);
    const auto& pixels = runs.pixels[size_t(style_ == 4 ? 0 : channel)];
    for (size_t x = 0; x < pixels.size(); ++x) {
      // The shift comes before the XOR: ten bits become eight, and for light the value is turned
      // round, so ink 1023 gives 0 and ink 0 gives 255. The caller must have sized `samples`.
      samples[x * size_t(channels_) + size_t(channel)] =
          static_cast<uint8_t>(pixels[x].ink >> (runs.ten_bits ? 2 : 0) ^ paper);
    }
  }
}

// Rows are 32-bit words in the file, the leftmost pixel in the highest bit.
static bool bit_at(const uint8_t* line, int x) {
  // The words have their low byte first, so ^ 3 turns the byte order round within each: pixel 0 is
  // the top bit of byte 3, and pixel 9 is bit 6 of byte 2.
  return line[(x / 8) ^ 3] >> (7 - x % 8) & 1;
}

// Whatever the style, the result has the channels of a pixel side by side, one byte each; single
// bits become 0 or 255.
void PageBufferReader::read_samples(int y, std::vector<uint8_t>& samples) {
  samples.resize(static_cast<size_t>(width_) * static_cast<size_t>(channels_));
  if (run_length_) return read_run_samples(y, samples);
  if (style_ == 2 && depth_ == 8) {
    // This layout is already the wanted one. The size of `samples` leaves out the filling at the
    // line's end.
    std::memcpy(samples.data(), line(y, 0), samples.size());
    return;
  }
  for (int channel = 0; channel < channels_; ++channel) {
    const uint8_t* data = line(y, channel);
    for (int x = 0; x < width_; ++x) {
      int place = style_ == 2 ? x * channels_ + channel : x;
      samples[static_cast<size_t>(x * channels_ + channel)] = depth_ == 8           ? data[place]
                                                              : bit_at(data, place) ? 255
                                                                                    : 0;
    }
  }
}

void PageBufferReader::read_bits(int y, std::vector<uint8_t>& bits) {
  const uint8_t* data = line(y, 0);
  bits.resize((static_cast<size_t>(width_) + 7) / 8);
  // Stays within the line, whose length is a multiple of four.
  for (size_t i = 0; i < bits.size(); ++i) bits[i] = data[i ^ 3];
  // Clears the bits behind the last pixel: with 3 pixels in the last byte the mask is 0xE0.
  if (width_ % 8) bits.back() &= static_cast<uint8_t>(0xFF00 >> width_ % 8);
}
