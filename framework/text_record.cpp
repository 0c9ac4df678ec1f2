// A text under construction.
#include "framework/text_record.h"

#include <algorithm>
#include <cstring>

namespace rip {

FwStrRecord::FwStrRecord(char* buffer, size_t size) : buffer_(buffer), size_(size) {
  length_ = strnlen(buffer, size);
  overflow_ = length_ == size;
  if (overflow_) buffer[--length_] = 0;
}

size_t FwStrPutRawString(FwStrRecord& record, std::string_view bytes) {
  if (record.overflow_) return 0;
  if (!record.buffer_) {
    record.own_ += bytes;
    return bytes.size();
  }
  record.overflow_ = bytes.size() > record.room();
  size_t count = std::min(bytes.size(), record.room());
  bytes.copy(record.buffer_ + record.length_, count);
  record.length_ += count;
  record.buffer_[record.length_] = 0;
  return count;
}

size_t FwStrPutTextString(FwStrRecord& record, std::string_view text) {
  bool fits = text.size() <= record.room();
  if (!fits) text = text.substr(0, FwStrWholeCharacters(text, record.room()));
  size_t count = FwStrPutRawString(record, text);
  record.overflow_ = record.overflow_ || !fits;
  return count;
}

size_t FwStrPutTextCharacter(FwStrRecord& record, TextCode code) {
  return FwStrPutTextString(record, text_of_character(code));
}

size_t FwStrRecordShorten(FwStrRecord& record, size_t length) {
  if (length > record.text().size()) return record.text().size();
  if (record.buffer_) {
    record.buffer_[length] = 0;
    record.length_ = length;
  } else {
    record.own_.resize(length);
  }
  record.overflow_ = false;
  return length;
}

size_t FwStrNCpy(char* buffer, std::string_view text, size_t size) {
  if (size == 0) return 0;
  buffer[0] = 0;
  FwStrRecord record(buffer, size);
  return FwStrPutTextString(record, text);
}

}  // namespace rip
