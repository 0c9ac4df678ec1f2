// matchtemplate: names and strings against a template of `*`, `?` and escaped characters.
//
// What follows a star is found by its first character, taken as it is; when that is the template's
// last, finding it is enough.
#include <optional>
#include <string_view>

#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"

namespace rip {
namespace {

// Takes one character of the template that is no star; nothing when it doesn't suit.
std::optional<size_t> match_one(std::string_view pattern, size_t at, char c) {
  if (pattern[at] == '?') return at + 1;
  if (pattern[at] == '\\' && ++at == pattern.size()) return std::nullopt;
  return pattern[at] == c ? std::optional(at + 1) : std::nullopt;
}

// Only the last star is ever tried again, so that no template takes long.
bool matches(std::string_view subject, std::string_view pattern) {
  size_t s = 0, p = 0;
  size_t key = 0;     // the character behind the last star; 0 without a star
  size_t behind = 0;  // where in the subject to look for it next
  for (;;) {
    if (p == pattern.size() && s == subject.size()) return true;
    if (p < pattern.size() && pattern[p] == '*') {
      size_t next = pattern.find_first_not_of('*', p);
      if (next == pattern.npos) return s < subject.size() || pattern.size() - p == 1;
      key = next;
      behind = s;
    } else if (p < pattern.size() && s < subject.size()) {
      if (auto taken = match_one(pattern, p, subject[s])) {
        p = *taken;
        ++s;
        continue;
      }
    }
    if (key == 0) return false;
    size_t found = subject.find(pattern[key], behind);
    if (found == subject.npos) return false;
    if (key + 1 == pattern.size()) return true;
    s = behind = found + 1;
    p = key + 1;
  }
}

}  // namespace

bool op::matchtemplate() {
  if (!has_operands(2)) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::string)) return raise_error(PsError::typecheck);
  const ps_object& subject = operand(1);
  std::string_view text;
  if (subject.is(PsType::name)) text = subject.name->text();
  if (subject.is(PsType::string)) text = string_text(subject);
  bool matched = matches(text, string_text(operand(0)));
  pop_operands(1);
  operand(0) = ps_boolean(matched);
  return true;
}

}  // namespace rip
