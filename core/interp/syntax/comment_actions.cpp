// From the keyword of a comment to its action.
#include "core/interp/syntax/comment_actions.h"

#include <string>
#include <string_view>

#include "core/devices/files/file_record.h"
#include "core/interp/dictionary_stack.h"
#include "core/interp/errors.h"
#include "core/interp/held_objects.h"
#include "core/interp/names.h"
#include "core/interp/syntax/document_pages.h"
#include "core/interp/syntax/joined_jobs.h"
#include "core/interp/syntax/scanner.h"
#include "core/interp/syntax/string_tokens.h"

namespace rip {

namespace {

constexpr size_t kLongestKeyword = 127;
constexpr size_t kLongestArgument = 65535;

struct Keyword {
  std::string text;
  bool two_percent = false;
};

// What a line that begins with a plus sign continues, if it is this line of this file.
struct {
  Keyword keyword;
  const file_record* file = nullptr;  // only compared
  int32_t line = 0;
} continued;

// A job may end in the middle of a line.
int next_byte(file_record* file) {
  const int byte = file_getc(file);
  return may_end_job(byte) && job_ends(file, true) ? kFileEnd : byte;
}

bool ends_line(int byte) {
  return byte < 0 || byte == '\f' || (character_classes[byte] & kLineEnd);
}

void finish_line(file_record* file, int byte) {
  while (!ends_line(byte)) byte = next_byte(file);
  if (byte >= 0 && byte != '\f') count_line(file, byte);
}

// `byte` is the first one, and then the one behind the keyword.
Keyword read_keyword(file_record* file, int& byte) {
  Keyword keyword;
  keyword.two_percent = byte == '%';
  if (keyword.two_percent) byte = next_byte(file);
  while (byte >= 0 && byte != '+' && !(character_classes[byte] & kWhiteSpace) &&
         keyword.text.size() < kLongestKeyword && !keyword.text.ends_with(':')) {
    keyword.text += static_cast<char>(byte);
    byte = next_byte(file);
  }
  return keyword;
}

// Null without an error when no dictionary on the stack has any.
bool find_actions(bool two_percent, const ps_object*& actions) {
  actions = nullptr;
  name_record* name = lookup_name(two_percent ? "%%dict" : "%dict");
  const ps_object* dict = name ? dict_stack_lookup(ps_name(name)) : nullptr;
  if (!dict) return true;
  if (!dict->is(PsType::dict)) return raise_error(PsError::typecheck);
  actions = dict_lookup(*dict, two_percent ? "%%actions" : "%actions");
  if (!actions) return raise_error(PsError::undefined);
  return actions->is(PsType::dict) || raise_error(PsError::typecheck);
}

// That of the longest beginning of the keyword that has one, else a null object.
bool comment_action_lookup(const Keyword& keyword, ps_object& action, size_t& matched) {
  action = ps_null();
  const ps_object* actions = nullptr;
  for (matched = keyword.text.size(); matched > 0; --matched) {
    name_record* name = lookup_name(std::string_view(keyword.text).substr(0, matched));
    if (!name) continue;
    if (!actions && !find_actions(keyword.two_percent, actions)) return false;
    if (!actions) break;
    const ps_object* found = dict_lookup(*actions, ps_name(name));
    if (!found || found->is(PsType::null)) continue;
    action = *found;
    break;
  }
  return true;
}

// False when the line is too long for a string.
bool read_argument(file_record* file, int& byte, std::string& argument) {
  for (; !ends_line(byte); byte = next_byte(file)) {
    if (argument.size() == kLongestArgument) return false;
    argument += static_cast<char>(byte);
  }
  return true;
}

bool tells_of_document(const file_record* file, int first) {
  return (file->flags & kFileOfJob) && (first == '%' || first == '!');
}

}  // namespace

void skip_comment(file_record* file) {
  int byte = next_byte(file);
  if (tells_of_document(file, byte)) {
    const Keyword keyword = read_keyword(file, byte);
    std::string rest;
    (void)read_argument(file, byte, rest);
    document_pages.note_comment(keyword.text, rest);
  }
  finish_line(file, byte);
}

CommentResult scan_comment_actions(file_record* file) {
  int byte = next_byte(file);
  const bool tells = tells_of_document(file, byte);
  Keyword keyword = read_keyword(file, byte);
  const bool continues = keyword.text.empty() && byte == '+' && continued.file == file &&
                         continued.line == file->line_number &&
                         continued.keyword.two_percent == keyword.two_percent;
  if (continues) {
    keyword = continued.keyword;
    byte = next_byte(file);
  }
  ps_object action;
  size_t matched;
  HeldObjects held;  // reading may run the procedure of a filter
  const bool looked_up = comment_action_lookup(keyword, action, matched) && held.hold(action);
  std::string argument = keyword.text.substr(matched);
  const size_t rest = argument.size();
  bool acts = !action.is(PsType::null);
  if (acts || tells) acts = read_argument(file, byte, argument) && acts;
  if (tells) document_pages.note_comment(keyword.text, std::string_view(argument).substr(rest));
  finish_line(file, byte);
  keyword.text.resize(acts ? matched : 0);
  continued = {std::move(keyword), file, file->line_number};
  if (!looked_up) return CommentResult::failed;
  if (!acts) return CommentResult::skipped;
  ps_object string;
  if (!make_string(argument.data(), argument.size(), string) || !push_operand(string) ||
      !push_operand(action)) {
    return CommentResult::failed;
  }
  return CommentResult::action;
}

}  // namespace rip
