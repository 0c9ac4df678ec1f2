// Reads the colour raster pages of a PCL stream, as a printer would. Written from the language
// alone, without a line of the plug-in, so that each of the two checks the other.
#pragma once

#include <cctype>
#include <map>
#include <stdexcept>
#include <string>
#include <vector>

namespace rip {

// `row` comes as the seed, and keeps its length.
inline void decode_pcl_row(int method, const std::string& data, std::string& row) {
  size_t in = 0, out = 0;
  // at() throws when the data end in the middle of a command, which makes a malformed row an
  // error.
  const auto next = [&] { return size_t(uint8_t(data.at(in++))); };
  // Bytes past the end of the row are dropped but still counted, so the row never grows.
  const auto put = [&](size_t byte) {
    if (out < row.size()) row[out] = char(byte);
    ++out;
  };
  const auto copy = [&](size_t count) {
    while (count--) put(next());
  };
  const auto repeat = [&](size_t count) {
    for (const size_t byte = next(); count--;) put(byte);
  };
  // A field with all its bits set goes on in the bytes that follow, up to the first that isn't
  // 255. For 31 with limit 31, the bytes 255 and 4 give 31 + 255 + 4 = 290; a smaller value reads
  // nothing more.
  const auto extended = [&](size_t value, size_t limit) {
    for (size_t more = value == limit ? 255 : 0; more == 255; value += more) more = next();
    return value;
  };
  // Methods 0 to 2 take nothing from the seed, and what their data don't reach is zero. The others
  // leave skipped bytes as they were in the row before.
  if (method < 3) row.assign(row.size(), 0);
  while (in < data.size()) {
    const size_t code = next();
    if (method == 0) {
      put(code);
    } else if (method == 1) {
      repeat(code + 1);
    } else if (method == 2) {
      // Code 2 copies three bytes, 254 repeats one byte three times, and 128 does nothing.
      if (code != 128) code < 128 ? copy(code + 1) : repeat(257 - code);
    } else if (method == 3) {
      // Code 65 skips one byte (65 % 32) and replaces three (65 / 32 + 1).
      out += extended(code % 32, 31);
      copy(code / 32 + 1);
    } else if (code < 128) {
      // The offset's further bytes come before those of the count, so these two steps can't change
      // places.
      out += extended(code / 8, 15);
      copy(extended(code % 8, 7) + 1);
    } else {
      // Code 163 skips one byte (163 / 32 % 4) and repeats the next data byte five times (163 % 32
      // + 2).
      out += extended(code / 32 % 4, 3);
      repeat(extended(code % 32, 31) + 2);
    }
  }
}

struct PclPage {
  std::map<std::string, int> values;  // the last of each command, such as "&lX"
  bool was_reset = false;             // since the page before
  std::vector<std::string> rows;      // three bytes a pixel
};

class PclReader {
 public:
  // Throws on a stream that is malformed or cut short; pages_of_cut() is for those.
  explicit PclReader(const std::string& stream) : stream_(stream) { read(); }
  // As far as it has come.
  static std::vector<PclPage> pages_of_cut(const std::string& stream) {
    PclReader reader;
    reader.stream_ = stream;
    try {
      reader.read();
    } catch (const std::exception&) {
    }
    return reader.pages;
  }

  std::vector<PclPage> pages;
  // All the commands and page ends in their order, but no sequence that ends in a row.
  std::string without_rows;

 private:
  PclReader() = default;

  void read() {
    while (at_ < stream_.size()) {
      const size_t start = at_;
      if (stream_.compare(at_, 4, "@PJL") == 0) {
        at_ = stream_.find('\n', at_) + 1;
      } else if (const char byte = stream_[at_++]; byte == '\f') {
        end_page();
      } else if (byte != '\033') {
        throw std::runtime_error("text at " + std::to_string(start));
      } else if (read_sequence()) {
        continue;
      }
      without_rows += stream_.substr(start, at_ - start);
    }
  }

  // The values stay for the next page, and only a reset empties them. The cleared seed makes the
  // first row of a page start from zeros.
  void end_page() {
    pages.push_back(page_);
    page_.rows.clear();
    page_.was_reset = false;
    seed_.clear();
  }

  // True for a row.
  bool read_sequence() {
    std::string group(1, stream_.at(at_++));
    if (group == "E") {
      if (!page_.rows.empty()) end_page();
      page_ = {{}, true, {}};
      return false;
    }
    // "%" stands alone, so that ESC%-12345X is kept as "%X" with -12345.
    if (group != "%") group += stream_.at(at_++);
    std::string name;
    // A small letter means that another command of the same group follows: "*b2m5W" sets "*bM" to
    // 2 and then "*bW" to 5.
    for (bool goes_on = true; goes_on;) {
      const size_t letter = stream_.find_first_not_of("+-0123456789", at_);
      const int value = letter == at_ ? 0 : std::stoi(stream_.substr(at_, letter - at_));
      goes_on = std::islower(stream_.at(letter));
      name = group + char(std::toupper(stream_[letter]));
      at_ = letter + 1;
      page_.values[name] = value;
      if (name.back() == 'W') take_data(name, size_t(value));
    }
    return name == "*bW";
  }

  void take_data(const std::string& name, size_t count) {
    // A negative count turns into a huge one here and is refused as well.
    if (count > stream_.size() - at_) throw std::runtime_error("the data are cut short");
    if (name == "*bW") {
      // Keeps the row before as the seed and fills new bytes with zeros. at() throws if no width
      // was given.
      seed_.resize(3 * size_t(page_.values.at("*rS")));
      decode_pcl_row(page_.values["*bM"], stream_.substr(at_, count), seed_);
      page_.rows.push_back(seed_);
    }
    at_ += count;
  }

  std::string stream_;
  size_t at_ = 0;
  PclPage page_;
  std::string seed_;
};

}  // namespace rip
