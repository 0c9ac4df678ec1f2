// A text under construction, which grows or fills a buffer of its user. Inside the program a
// std::string does the same; plug-ins build texts in these records.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "framework/text.h"

namespace rip {

struct FwStrRecord {
 public:
  FwStrRecord() = default;
  // Continues the text in the buffer, which always ends in a NUL. What does not fit is cut at a
  // whole character, and nothing more is taken until the record is shortened.
  FwStrRecord(char* buffer, size_t size);

  const char* c_str() const { return buffer_ ? buffer_ : own_.c_str(); }
  std::string_view text() const {
    return buffer_ ? std::string_view(buffer_, length_) : std::string_view(own_);
  }
  bool has_overflow() const { return overflow_; }

 private:
  friend size_t FwStrPutRawString(FwStrRecord&, std::string_view);
  friend size_t FwStrPutTextString(FwStrRecord&, std::string_view);
  friend size_t FwStrRecordShorten(FwStrRecord&, size_t);
  size_t room() const { return buffer_ ? size_ - 1 - length_ : std::string::npos; }

  std::string own_;
  char* buffer_ = nullptr;
  size_t size_ = 0;
  size_t length_ = 0;
  bool overflow_ = false;
};

// Each answers how many bytes it added.
size_t FwStrPutTextString(FwStrRecord& record, std::string_view text);
size_t FwStrPutTextCharacter(FwStrRecord& record, TextCode code);
// Fills a buffer to its last byte, whatever that cuts.
size_t FwStrPutRawString(FwStrRecord& record, std::string_view bytes);
// Cuts a longer text to this length and answers the length that it has then.
size_t FwStrRecordShorten(FwStrRecord& record, size_t length);

// Copies a text into a buffer, cut at a whole character.
size_t FwStrNCpy(char* buffer, std::string_view text, size_t size);

}  // namespace rip
