// Filters that read a whole font file and deliver PostScript that defines the font.
//
// The text is run with the rights of the job, and fonts come from anywhere. So nothing that a font
// says enters it but through the token functions here, or as counted bytes.
#pragma once

#include <string>

#include "core/devices/filters/filter.h"
#include "core/fonts/font_bytes.h"

namespace rip {

std::string string_token(std::string_view bytes);
std::string name_token(std::string_view bytes);
// A string without line ends around it; in hexadecimal when anything in it could end a comment.
std::string label_token(std::string_view bytes);
std::string_view without_line_ends(std::string_view bytes);

// True for a name that the text itself runs. A glyph of that name would take its place while
// CharStrings is the current dictionary, and is therefore entered after the `end`.
bool is_word_of_font_text(std::string_view name);

// What is to be delivered. The bulk of a font is not copied into it: it must stay where it is.
class FontText {
 public:
  void write(std::string_view text);
  __attribute__((format(printf, 2, 3))) void print(const char* format, ...);
  void write_bytes(ByteSpan bytes);
  void write_hex_lines(ByteSpan bytes);

  // False when memory ran out on the way.
  bool complete() const { return complete_; }
  void deliver(DecodeRun& run);

 private:
  struct Piece {
    enum Kind : uint8_t { text, bytes, hex_lines } kind;
    const uint8_t* data;  // null for text, which is the next of text_
    size_t size;
  };
  void add(const Piece& piece);
  size_t deliver_hex_line(const Piece& piece, uint8_t* to);

  GrowingArray<uint8_t, 1> text_;
  GrowingArray<Piece, 1> pieces_;
  bool complete_ = true;
  size_t next_piece_ = 0;
  size_t piece_done_ = 0;
  size_t text_done_ = 0;
};

class FontFilter : public FilterCodec {
 public:
  PsError decode(file_record* source, DecodeRun& run) override;

 protected:
  // The file stays until the filter is gone.
  virtual PsError convert(ByteSpan file, FontText& text) = 0;

 private:
  PsError read_all(file_record* source);

  GrowingArray<uint8_t, 1> file_;
  FontText text_;
  bool converted_ = false;
};

}  // namespace rip
