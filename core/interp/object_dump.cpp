// Objects and the execution stack as text.
#include "core/interp/object_dump.h"

#include "core/devices/device.h"
#include "core/devices/files/file_record.h"
#include "core/interp/execution_stack.h"
#include "core/interp/names.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"
#include "framework/real_text.h"

namespace rip {
namespace {

// An array may contain itself, or more than anybody wants to read.
constexpr int kDeepestDump = 10;
// Caps the bytes copied from a single string, and stops an array from adding elements once the
// text is longer than this. The array test comes before an element is added, so the finished text
// may overshoot by whatever the last element brought.
constexpr size_t kLongest = 10000;

// The object carries in its length the generation of the file record that it was made for. The XOR
// leaves the bits in which the two differ and the mask drops those that do not belong to the
// generation. A stale filter prints no text of its own, since the record no longer matches the
// object.
std::string file_text(const ps_object& object) {
  const file_record& file = *object.file;
  bool stale = (object.length ^ file.generation) & kGenerationMask;
  if (file.is_filter())
    return "**filter**" + (stale ? std::string() : std::string(file.text())) + "** ";
  std::string device = file.device && file.device->name ? file.device->name : "";
  return "**file**%" + device + "%" + std::string(file.text()) + "** ";
}

// A null on the execution stack is a boundary marker, and its length field says which kind.
// Elsewhere the length is not looked at.
const char* null_text(const ps_object& object, bool on_execution_stack) {
  if (!on_execution_stack) return "**null** ";
  if (object.length == kRunMarker) return "**interpreterexit**";
  if (object.length == kPathforallMarker) return "**pathforall**";
  return "**unknownnull** ";
}

// Declared ahead because arrays and their elements call each other.
void append(std::string& text, const ps_object& object, bool on_execution_stack, int depth);

void append_elements(std::string& text, const ps_object& array, int depth) {
  text += "{ ";
  for (int i = 0; i < array.length; ++i) {
    // The depth alone would not bound the work: an array that holds itself twice doubles at each
    // level, so the size is tested too. An array whose one element is itself opens eleven braces,
    // for depths 0 to 10, and the innermost prints the dots. An empty array never gets here and
    // prints bare braces.
    if (depth == kDeepestDump || text.size() > kLongest) {
      text += "... ";
      break;
    }
    // Only entries that lie directly on the execution stack have the special meanings, so elements
    // are always dumped as ordinary objects.
    append(text, array.array[i], false, depth + 1);
  }
  text += "} ";
}

void append(std::string& text, const ps_object& object, bool on_execution_stack, int depth) {
  switch (object.type()) {
    case PsType::continuation:
      // The type number is 0, so a zeroed slot looks like a continuation with a null entry
      // pointer. That is why the pointer is followed only on the execution stack.
      text += on_execution_stack ? "--" + std::string(object.op->name->text()) + "-- " : "nothing ";
      break;
    case PsType::integer:
      text += std::to_string(object.integer) + " ";
      break;
    case PsType::real:
      text += real_to_text(object.real) + " ";
      break;
    case PsType::infinity:
      text += "**infinity** ";
      break;
    case PsType::operator_:
      text += "--" + std::string(object.op->name->text()) + "-- ";
      break;
    case PsType::boolean:
      text += object.integer ? "true " : "false ";
      break;
    case PsType::mark:
      text += on_execution_stack ? "**stopped** " : "**mark** ";
      break;
    case PsType::null:
      text += null_text(object, on_execution_stack);
      break;
    case PsType::font_id:
      text += "**fontid** ";
      break;
    case PsType::name:
      text += (object.executable() ? "" : "/") + std::string(object.name->text()) + " ";
      break;
    case PsType::save:
      text += "**save** ";
      break;
    case PsType::dict:
      text += "**dictionary** ";
      break;
    case PsType::string:
      text += "(" + std::string(string_text(object).substr(0, kLongest)) + ") ";
      break;
    case PsType::file:
      text += file_text(object);
      break;
    case PsType::array:
    case PsType::packed_array:
      append_elements(text, object, depth);
      break;
    case PsType::long_string:
      text += "**longstring** ";
      break;
    // Objects of type gstate, condition, lock and pdf_object end here.
    default:
      text += "**unknown**";
      break;
  }
}

}  // namespace

std::string object_dump(const ps_object& object, bool on_execution_stack) {
  std::string text;
  append(text, object, on_execution_stack, 0);
  return text;
}

std::string execution_stack_dump() {
  std::string text = "\nexecution stack:\n";
  for (int i = 0; i < execution_stack.count(); ++i) {
    // Every entry gets a text of its own, so the length limit applies to each line and not to the
    // whole dump.
    text += std::to_string(i) + ": " + object_dump(*stack_index(i, execution_stack), true) + "\n";
  }
  return text;
}

}  // namespace rip
