// The two passwords of the interpreter.
#include "core/interp/parameters/passwords.h"

#include <optional>
#include <string>

#include "core/interp/errors.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/string_text.h"

namespace rip {
namespace {

constexpr size_t kLongest = 29;

std::optional<std::string> password_text(const ps_object& password) {
  if (password.is(PsType::string)) return std::string(string_text(password));
  if (password.is(PsType::integer)) return std::to_string(password.integer);
  return std::nullopt;
}

bool matches(const std::string& wanted, const ps_object& given) {
  return wanted.empty() || password_text(given) == wanted;
}

bool store(std::string& place, const ps_object& password) {
  std::optional<std::string> text = password_text(password);
  if (!text) return raise_error(PsError::typecheck);
  if (text->size() > kLongest) return raise_error(PsError::limitcheck);
  place = *text;
  return true;
}

}  // namespace

bool system_password_check(const ps_object& given) {
  return matches(system_params.SystemParamsPassword, given);
}

bool job_password_check(const ps_object& given) {
  return matches(system_params.StartJobPassword, given);
}

bool system_password_set(const ps_object& password) {
  return store(system_params.SystemParamsPassword, password);
}

bool job_password_set(const ps_object& password) {
  return store(system_params.StartJobPassword, password);
}

}  // namespace rip
