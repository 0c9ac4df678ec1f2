// Writes objects as PostScript text that reads back as what they are.
#include "core/interp/syntax/text_writer.h"

#include "core/devices/files/file_record.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"
#include "core/interp/syntax/object_text.h"

namespace rip {
namespace {

// Builds the text of an object in `state.text`, and `emit` sends it to a file once it is complete.
// write_object_text limits the depth, write_with_suffix checks the access and offers the object to
// the handler, and write_value chooses the notation; arrays and dictionaries come back to
// write_object_text for their elements. Writers mostly just set `space_wanted` or `break_wanted`,
// and write_token_text decides from these, the column and the last character what goes between two
// tokens. A result of false ends the whole writing.
constexpr std::string_view kDelimiters = "%()/<>[]{}";
constexpr std::string_view kBlanks = " \t\v\f";
constexpr std::string_view kLineEnds = "\n\r";

bool is_one_of(std::string_view characters, int character) {
  return character >= 0 && characters.find(static_cast<char>(character)) != characters.npos;
}

// At this character one token ends and the next may begin.
bool separates(int character) {
  // Negative means that nothing has been written yet, so no space is needed there.
  return character < 0 || is_one_of(kDelimiters, character) || is_one_of(kBlanks, character) ||
         is_one_of(kLineEnds, character);
}

bool break_line(text_writer_state& state) {
  // The line break also does the work of a wanted space, so both wishes are met.
  state.break_wanted = state.space_wanted = false;
  state.column = 0;
  state.text += '\n';
  return write_raw_text(std::string(static_cast<size_t>(state.indent), ' '), state);
}

// ---------------------------------------------------------------- strings

void append_escaped(std::string& text, uint8_t byte) {
  // Both lists go by the same index: LF is at 2 here, and so is its letter 'n' below.
  constexpr std::string_view kEscaped = "\b\t\n\f\r()\\";
  constexpr std::string_view kLetters = "btnfr()\\";
  size_t escape = kEscaped.find(static_cast<char>(byte));
  if (escape != kEscaped.npos) {
    text += '\\';
    text += kLetters[escape];
  } else if (byte >= ' ' && byte < 0x7f) {
    text += static_cast<char>(byte);
  } else {
    text += '\\';
    // Three digits even for small values, so that a digit that follows isn't read as part of the
    // escape: byte 7 followed by '1' becomes `\0071`.
    for (int shift = 6; shift >= 0; shift -= 3)
      text += static_cast<char>('0' + (byte >> shift & 7));
  }
}

// Long strings run over several lines, each but the last ending in a backslash.
bool write_string(std::string_view bytes, text_writer_state& state) {
  state.space_wanted = true;
  // Leaves room for the backslash and the LF that end a chunk: 253 characters when lines have 255.
  size_t full = static_cast<size_t>(state.line_length - 2);
  bool first = true;
  auto write_chunk = [&](const std::string& chunk) {
    // Only the first chunk may get a space or an indented line before it. In front of a later one
    // these would become part of the string.
    bool written = first ? write_token_text(chunk, state) : write_raw_text(chunk, state);
    first = false;
    // write_raw_text leaves `last_character` alone and only ever adds to the column, so both are
    // put right here.
    state.last_character = static_cast<uint8_t>(chunk.back());
    if (chunk.back() == '\n') state.column = 0;
    return written;
  };
  std::string text = "(";
  for (char byte : bytes) {
    std::string escaped;
    append_escaped(escaped, static_cast<uint8_t>(byte));
    // An escape is added whole or moved to the next chunk, since a line break inside it would
    // change its meaning.
    if (text.size() + escaped.size() > full) {
      if (!write_chunk(text + "\\\n")) return false;
      text.clear();
    }
    text += escaped;
  }
  return write_chunk(text + ")");
}

// ---------------------------------------------------------------- composite objects

bool write_array(const ps_object& array, text_writer_state& state) {
  constexpr int kOneLine = 7;  // from here on each element has a line of its own
  // A reference to one of the two wishes, so that the loop and the closing bracket ask for the
  // same kind of gap.
  bool& gap = array.length < kOneLine ? state.space_wanted : state.break_wanted;
  state.space_wanted = true;
  if (!write_token_text(array.executable() ? "{" : "[", state)) return false;
  state.indent += state.indent_step;
  for (int i = 0; i < array.length; ++i) {
    gap = true;
    if (!write_object_text(array.array[i], state)) return false;
  }
  if (array.length) gap = true;
  // Before the closing bracket, so that on a line of its own it stands at the outer indentation.
  state.indent -= state.indent_step;
  return write_token_text(array.executable() ? "}" : "]", state);
}

bool write_dict(const ps_object& dict, text_writer_state& state) {
  state.space_wanted = true;
  if (!write_token_text("<<", state)) return false;
  state.indent += state.indent_step;
  bool written = dict_each(dict, [&](const ps_object& key, ps_object& value) {
    return write_dict_entry(key, value, state);
  });
  // Restored even when an entry has failed, and before the closing token is placed.
  state.indent -= state.indent_step;
  state.break_wanted = true;
  return written && write_token_text(">>", state);
}

bool write_type_name(const ps_object& object, text_writer_state& state) {
  std::string_view name =
      system_name(sys::integertype - 1 + static_cast<int>(object.type()))->text();
  // The four dashes have to fit into the line as well.
  if (static_cast<int>(name.size()) > state.line_length - 4) {
    return raise_error(PsError::rangecheck);
  }
  return write_token_text("--" + std::string(name) + "--", state);
}

bool write_value(const ps_object& object, text_writer_state& state) {
  std::string scratch;
  switch (object.type()) {
    case PsType::continuation:
      // Leaves no text but counts as written.
      return true;
    case PsType::integer:
    case PsType::real:
    case PsType::operator_:
    case PsType::boolean:
      return write_token_text(*object_to_text(object, scratch), state);
    case PsType::null:
      return write_token_text("null", state);
    case PsType::name:
      // The slash keeps a literal name from reading back as an executable one.
      scratch = object.executable() ? "" : "/";
      return write_token_text(scratch += object.name->text(), state);
    case PsType::string:
      return write_string(string_text(object), state);
    case PsType::dict:
      return write_dict(object, state);
    case PsType::array:
    case PsType::packed_array:
      return write_array(object, state);
    default:
      return write_type_name(object, state);
  }
}

// ---------------------------------------------------------------- access

bool has_access(const ps_object& object) {
  return object.is(PsType::dict) || object.is(PsType::file) || object.is_array() ||
         is_any_string(object);
}

// What has to follow the object so that it reads back with its access: most objects never had less
// than they have when they are read.
std::string_view access_suffix(const ps_object& object) {
  // A dictionary's access is always looked at. Other objects get a suffix only if they are literal
  // and have no access at all, so a read-only string is written without one.
  bool told = object.is(PsType::dict) || (object.access() == kNoAccess && !object.executable());
  if (!has_access(object) || !told) return {};
  switch (effective_access(object)) {
    case kNoAccess:
      return "noaccess";
    case kExecuteOnly:
      return "executeonly";
    case kReadOnly:
      return "readonly";
    default:
      return {};
  }
}

bool write_with_suffix(const ps_object& object, text_writer_state& state) {
  // Comes before the handler, which therefore never gets an object that can't be read.
  if (has_access(object) && !readable(object)) return raise_error(PsError::invalidaccess);
  if (state.handler && (state.handled_types >> static_cast<int>(object.type()) & 1)) {
    std::string text;
    // The handler's text stands for the whole object: it is placed as one token, and no access
    // suffix follows.
    return state.handler(object, state, text) && write_token_text(text, state);
  }
  if (!write_value(object, state)) return false;
  std::string_view suffix = access_suffix(object);
  if (suffix.empty()) return true;
  state.space_wanted = true;
  return write_token_text(suffix, state);
}

}  // namespace

bool write_raw_text(std::string_view text, text_writer_state& state) {
  // Arrays that hold each other many times over reach this before they have been walked through.
  constexpr size_t kLongestText = size_t{1} << 27;
  // Tested before adding, so the text may pass the limit by one piece, and the next call fails.
  if (state.text.size() > kLongestText) return raise_error(PsError::limitcheck);
  state.column += static_cast<int>(text.size());
  state.text += text;
  return true;
}

// Puts a token behind the text so far, with the gap it needs. Without layout a space comes only
// where two tokens would run together: the array of 1 and 2 becomes `[1 2]`. The line length holds
// either way.
bool write_token_text(std::string_view token, text_writer_state& state) {
  if (token.empty()) return true;
  int last = state.last_character;
  // The text itself has already provided the gap that was asked for.
  if (is_one_of(kLineEnds, last)) state.break_wanted = state.space_wanted = false;
  if (is_one_of(kBlanks, last)) state.space_wanted = false;
  bool layout = state.indent_step > 0;
  bool space = (!separates(last) && !separates(static_cast<uint8_t>(token.front()))) ||
               (state.space_wanted && layout);
  // Counts the space too: at column 250, a token of 5 characters with a space makes 256, which is
  // over 255 and starts a new line.
  bool too_long = space + static_cast<int>(token.size()) + state.column > state.line_length;
  // At column 0 a break would gain nothing, so a token longer than the line is written there as it
  // is.
  if (state.column > 0 && !is_one_of(kLineEnds, token.front()) &&
      ((state.break_wanted && layout) || too_long)) {
    if (!break_line(state)) return false;
    space = false;
  }
  if (space) {
    state.space_wanted = false;
    if (!write_raw_text(" ", state)) return false;
  }
  state.last_character = static_cast<uint8_t>(token.back());
  if (!write_raw_text(token, state)) return false;
  if (is_one_of(kLineEnds, state.last_character)) state.column = 0;
  return true;
}

bool write_dict_entry(const ps_object& key, const ps_object& value, text_writer_state& state) {
  state.break_wanted = true;
  if (!write_object_text(key, state)) return false;
  state.space_wanted = true;
  return write_object_text(value, state);
}

bool write_object_text(const ps_object& object, text_writer_state& state) {
  // With the default budget of 32, the 33rd level of nesting raises limitcheck. This also ends an
  // array that contains itself.
  if (--state.depth_budget < 0) return raise_error(PsError::limitcheck);
  bool written = write_with_suffix(object, state);
  ++state.depth_budget;
  return written;
}

bool op::emit() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  const ps_object& file = operand(1);
  if (!file.is(PsType::file)) return raise_error(PsError::typecheck);
  if (!file_is_live(file) || !file.file->is_output()) return raise_error(PsError::ioerror);
  text_writer_state state;
  // The text is complete before the file is touched, so an object that can't be written leaves no
  // partial output, and both operands stay on the stack.
  if (!write_object_text(operand(0), state)) return false;
  file_record* target = file.file;
  if (!file_write(target, state.text)) return target->methods->last_error(target);
  pop_operands(2);
  return true;
}

}  // namespace rip
