// Tokens that can't be broken out of, and a font's text handed over buffer by buffer.
#include "core/fonts/font_text.h"

#include <algorithm>

#include "core/devices/filters/hex.h"
#include "core/interp/format.h"
#include "core/interp/run.h"

namespace rip {
namespace {

// Turns bytes into PostScript tokens and delivers a whole font text in parts that fit the caller's
// buffer. Written text is copied into text_, while bytes and hex lines are only noted in pieces_
// by address, so their memory must outlive the delivery. FontFilter::decode reads the source into
// file_, has convert fill text_ once, and then lets each deliver go on from next_piece_,
// piece_done_ and text_done_. A failed allocation clears complete_ for good, which decode checks
// before anything is delivered.
constexpr size_t kBytesInLine = 32;
// Four blanks, 64 digits and a line end: 69 bytes, the most that deliver_hex_line writes at once.
constexpr size_t kLineLength = 4 + 2 * kBytesInLine + 1;

bool is_printable(char c) {
  return c >= ' ' && c <= '~';
}

std::string hex_token(std::string_view bytes) {
  std::string token = "<";
  for (uint8_t byte : bytes) token += {kHexDigits[byte >> 4], kHexDigits[byte & 15]};
  return token + ">";
}

}  // namespace

std::string string_token(std::string_view bytes) {
  std::string token = "(";
  for (char c : bytes) {
    if (c == '(' || c == ')' || c == '\\') {
      // Parentheses are escaped even where they balance, so no byte can close the string early.
      token += {'\\', c};
    } else if (c == '\n' || c == '\r') {
      // The scanner reads a bare carriage return in a string as a newline; the escape keeps the
      // two apart.
      token += c == '\n' ? "\\n" : "\\r";
    } else if (is_printable(c)) {
      token += c;
    } else {
      // Three digits keep a following digit out of the escape: byte 7 before '1' gives \0071. The
      // cast keeps bytes above 127 from turning negative.
      token += format_text("\\%03o", static_cast<uint8_t>(c));
    }
  }
  return token + ")";
}

std::string name_token(std::string_view bytes) {
  // all_of holds for no bytes at all, hence the test for empty. A name such as "a b" would fall
  // into two tokens and becomes <612062> cvn instead.
  bool plain = !bytes.empty() && std::ranges::all_of(bytes, is_printable) &&
               bytes.find_first_of(" /<>[]{}()%\\") == std::string_view::npos;
  return plain ? "/" + std::string(bytes) : hex_token(bytes) + " cvn";
}

std::string_view without_line_ends(std::string_view bytes) {
  // With nothing but line ends the search gives npos, which min cuts to the size. The second
  // search then gives npos too, and npos + 1 is 0, so the result is empty.
  bytes.remove_prefix(std::min(bytes.find_first_not_of("\r\n"), bytes.size()));
  return bytes.substr(0, bytes.find_last_not_of("\r\n") + 1);
}

std::string label_token(std::string_view bytes) {
  bytes = without_line_ends(bytes);
  return std::ranges::all_of(bytes, is_printable) ? string_token(bytes) : hex_token(bytes);
}

bool is_word_of_font_text(std::string_view name) {
  constexpr std::string_view kWords[] = {"-|",       "|-",  "currentdict", "currentfile",
                                         "cvn",      "def", "end",         "exch",
                                         "noaccess", "pop", "readstring",  "string"};
  return std::ranges::find(kWords, name) != std::end(kWords);
}

// ---------------------------------------------------------------- the text

void FontText::add(const Piece& piece) {
  // An empty piece of hex lines would still put out its four blanks, so empty pieces are not
  // noted.
  if (piece.size > 0 && complete_) complete_ = pieces_.push(piece);
}

void FontText::write(std::string_view text) {
  size_t end = text_.size();
  if (!complete_ || !(complete_ = text_.resize(end + text.size()))) return;
  std::ranges::copy(text, text_.data() + end);
  // Text pieces carry no address, because text_ may move as it grows. Text that follows text only
  // lengthens the last piece.
  if (pieces_.empty() || pieces_.back().kind != Piece::text) {
    return add({Piece::text, nullptr, text.size()});
  }
  pieces_.back().size += text.size();
}

void FontText::print(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  write(format_vtext(format, arguments));
  va_end(arguments);
}

void FontText::write_bytes(ByteSpan bytes) {
  add({Piece::bytes, bytes.data(), bytes.size()});
}

void FontText::write_hex_lines(ByteSpan bytes) {
  add({Piece::hex_lines, bytes.data(), bytes.size()});
}

// The last line of a piece is left open.
size_t FontText::deliver_hex_line(const Piece& piece, uint8_t* to) {
  uint8_t* next = std::fill_n(to, 4, ' ');
  // 70 bytes come out as lines of 32, 32 and 6, one for each call; only the first two get a line
  // end.
  for (size_t end = std::min(piece_done_ + kBytesInLine, piece.size); piece_done_ < end;) {
    uint8_t byte = piece.data[piece_done_++];
    *next++ = static_cast<uint8_t>(kHexDigits[byte >> 4]);
    *next++ = static_cast<uint8_t>(kHexDigits[byte & 15]);
  }
  if (piece_done_ < piece.size) *next++ = '\n';
  return static_cast<size_t>(next - to);
}

void FontText::deliver(DecodeRun& run) {
  uint8_t *to = run.bytes, *const end = to + run.size;
  // deliver_hex_line does not check for room, so with fewer than 69 bytes left the rest waits for
  // the next call.
  while (next_piece_ < pieces_.size() && static_cast<size_t>(end - to) >= kLineLength) {
    const Piece& piece = pieces_[next_piece_];
    if (piece.kind == Piece::hex_lines) {
      to += deliver_hex_line(piece, to);
    } else {
      size_t count = std::min(piece.size - piece_done_, static_cast<size_t>(end - to));
      // text_done_ runs on through all text pieces, while piece_done_ begins anew with each piece.
      to = std::copy_n(piece.data ? piece.data + piece_done_ : &text_[text_done_], count, to);
      piece_done_ += count;
      if (!piece.data) text_done_ += count;
    }
    if (piece_done_ < piece.size) continue;
    ++next_piece_;
    piece_done_ = 0;
  }
  run.count = static_cast<int32_t>(to - run.bytes);
  run.ended = next_piece_ == pieces_.size();
}

// ---------------------------------------------------------------- the filter

PsError FontFilter::read_all(file_record* source) {
  uint8_t* bytes;
  int32_t count;
  while (file_get_bytes(source, INT32_MAX, bytes, count)) {
    size_t end = file_.size();
    if (!file_.resize(end + static_cast<size_t>(count))) return PsError::VMerror;
    std::copy_n(bytes, count, file_.data() + end);
    if (poll_due() && !poll()) return pending_error;
  }
  return source_ended(source, PsError::none);
}

PsError FontFilter::decode(file_record* source, DecodeRun& run) {
  if (!converted_) {
    PsError error = read_all(source);
    LowMemoryMode quiet(mm_low_memory_mode | kNoVMerror);
    if (error == PsError::none) error = convert(file_, text_);
    if (error != PsError::none) return error;
    if (!text_.complete()) return PsError::VMerror;
    // Set only once the text is complete; later calls go straight to deliver.
    converted_ = true;
  }
  text_.deliver(run);
  return PsError::none;
}

}  // namespace rip
