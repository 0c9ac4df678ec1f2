// The text of simple objects.
#include "core/interp/syntax/object_text.h"

#include "core/interp/names.h"
#include "core/interp/operators.h"
#include "core/interp/string_text.h"
#include "framework/real_text.h"

namespace rip {

// Gives simple objects their text, with real_object_text adding ".0" where a real would otherwise
// look like an integer: "5" becomes "5.0", "1e+10" stays.
std::string real_object_text(double value) {
  std::string text = real_to_text(value);
  if (text.find_first_of(".e") == std::string::npos) text += ".0";
  return text;
}

std::optional<std::string_view> object_to_text(const ps_object& object, std::string& scratch) {
  switch (object.type()) {
    case PsType::integer:
      // The view points into scratch, so it holds only until the caller changes or destroys that
      // string.
      return scratch = std::to_string(object.integer);
    case PsType::real:
      return scratch = real_object_text(object.real);
    case PsType::boolean:
      return object.integer ? "true" : "false";
    case PsType::operator_:
      return object.op->name->text();
    case PsType::name:
      return object.name->text();
    case PsType::string:
    case PsType::long_string:
      return string_text(object);
    case PsType::pdf_object:
      // With integer 12 and length 0 this gives "12 0 R".
      return scratch = std::to_string(object.integer) + " " + std::to_string(object.length) + " R";
    default:
      return std::nullopt;
  }
}

}  // namespace rip
