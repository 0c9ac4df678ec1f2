// Reading the dictionaries of a flat.
#include "core/pagedev/slots/flat_request.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "core/devices/monitor_output.h"

namespace rip {
namespace {

// Turns the nested dictionaries of a flat into a FlatRequest. slot_read_dictionaries first checks
// the outer structure and gives up at once if that is wrong; then a KeyReader for the background
// and one for each slot pick out the typed values. All readers write to one shared result, so a
// fault anywhere makes the whole reading fail, while the rest is still read and reported. Keys
// that are absent leave the defaults in the request, so these must be set before reading.
template <typename Code>
struct Keyword {
  std::string_view text;
  Code code;
};

constexpr Keyword<AxisPosition> kHorizontal[] = {{"Left", AxisPosition::start},
                                                 {"Centre", AxisPosition::centre},
                                                 {"Center", AxisPosition::centre},
                                                 {"Right", AxisPosition::end}};
constexpr Keyword<AxisPosition> kVertical[] = {{"Top", AxisPosition::start},
                                               {"Centre", AxisPosition::centre},
                                               {"Center", AxisPosition::centre},
                                               {"Bottom", AxisPosition::end}};
constexpr Keyword<MarginPolicy> kPolicies[] = {
    {"UseAllMargins", MarginPolicy::use_all},
    {"IgnoreMargins", MarginPolicy::ignore},
    {"UsePositioningMargins", MarginPolicy::use_positioning}};
constexpr Keyword<SlotOrientation> kOrientations[] = {{"Normal", SlotOrientation::normal},
                                                      {"Rotate90", SlotOrientation::rotate90},
                                                      {"Rotate180", SlotOrientation::rotate180},
                                                      {"Rotate270", SlotOrientation::rotate270}};
// The dictionary has one word for what a slot record keeps in two fields; read_slot takes it
// apart.
enum class Operation { overwrite, knockout, add };
constexpr Keyword<Operation> kOperations[] = {{"Overwrite", Operation::overwrite},
                                              {"OverwriteAndKnockout", Operation::knockout},
                                              {"Or", Operation::add}};

// Serves arrays and dictionaries alike. The caller must have checked the type, as the entries and
// the length mean nothing for other values.
std::span<const device_param> entries_of(const device_param& param) {
  return {param.value.entries, static_cast<size_t>(param.length)};
}

// Points into the dictionary's own entries, so it must not outlive them. Of two entries with the
// same key the first counts; null means there is none.
const device_param* entry_named(const device_param& dictionary, std::string_view key) {
  const auto entries = entries_of(dictionary);
  const auto found = std::ranges::find(entries, key, &device_param::key);
  return found == entries.end() ? nullptr : &*found;
}

void complain(const std::string& text) {
  monitor_write_string("*** Flatout: ");
  monitor_write_string(text + "\n");
}

enum Need { kOptional, kRequired };

// The keys of the background or of one slot. Reading goes on after a fault, so that one run shows
// them all.
class KeyReader {
 public:
  // Slots are numbered from 0, so this can't be taken for one.
  static constexpr int kBackground = -1;

  // Keeps references to the dictionary and the result; both must outlive the reader.
  KeyReader(const device_param& dictionary, int slot, ParamResult& result)
      : dictionary_(dictionary),
        slot_(slot),
        place_(slot == kBackground ? "background" : "slot " + std::to_string(slot)),
        result_(result) {}

  void text(const char* key, std::string& value) {
    if (const device_param* entry = find(key, kRequired, ParamType::string)) value = entry->text();
  }
  void flag(const char* key, bool& value) {
    if (auto* entry = find(key, kOptional, ParamType::boolean)) value = entry->value.boolean;
  }
  void number(const char* key, float& value) {
    const device_param* entry = find(key, kRequired, ParamType::real);
    if (!entry) return;
    // An integer gets through find() as a real, so it has to be converted here.
    value = entry->value_type == ParamType::real ? entry->value.real : float(entry->value.integer);
    // The value has already been stored, but the fault makes the result something other than
    // accepted, and set_flat then drops the request.
    if (!std::isfinite(value))
      fault(ParamResult::out_of_range, "error setting /" + where(key) + " ");
  }
  // The text must match exactly, including case: "left" is out of range. If nothing matches, or an
  // optional key is absent, the value stays as it was.
  template <typename Code, size_t count>
  void keyword(const char* key, Need need, const Keyword<Code> (&known)[count], Code& value) {
    const device_param* entry = find(key, need, ParamType::string);
    if (!entry) return;
    const auto* found = std::ranges::find(known, entry->text(), &Keyword<Code>::text);
    if (found != std::end(known)) return void(value = found->code);
    fault(ParamResult::out_of_range, std::string("value of /") + key + " key (" +
                                         std::string(entry->text()) + ") in " + place_ +
                                         " is invalid");
  }

 private:
  std::string where(const std::string& key) const { return key + " key in " + place_; }

  // The last fault decides the result: a Width of the wrong type followed by an unknown
  // Orientation gives out_of_range. The monitor still shows both.
  void fault(ParamResult result, const std::string& text) {
    result_ = result;
    complain(text);
  }

  // Null means that there is nothing to read, and that any fault has been reported, so callers
  // just return. An optional key may be absent in silence, but one of the wrong type is still a
  // fault.
  const device_param* find(const std::string& key, Need need, ParamType type) {
    const device_param* entry = entry_named(dictionary_, key);
    if (entry && (entry->value_type == type ||
                  (type == ParamType::real && entry->value_type == ParamType::integer))) {
      return entry;
    }
    if (entry) {
      fault(ParamResult::wrong_type, "value of /" + where(key) + " is the wrong type");
    } else if (need == kRequired && slot_ == kBackground) {
      // A key absent from the background gives ignored, where a slot gives out_of_range. Neither
      // is accepted, so the flat is not taken in either case.
      fault(ParamResult::ignored, "background /" + key + " key not found");
    } else if (need == kRequired) {
      fault(ParamResult::out_of_range, "the key /" + key + " was not found in " + place_);
    }
    return nullptr;
  }

  const device_param& dictionary_;
  int slot_;
  std::string place_;
  ParamResult& result_;
};

// Shared by the background and the slots. Filename must be there even for a blank background,
// which gives it as an empty string; likewise Width and Height are given as 0 to mean all.
void slot_read_keys(KeyReader& keys, RasterRequest& raster) {
  keys.text("Device", raster.device);
  keys.text("Filename", raster.filename);
  keys.number("Width", raster.width);
  keys.number("Height", raster.height);
  keys.keyword("HorizontalPosition", kOptional, kHorizontal, raster.horizontal);
  keys.keyword("VerticalPosition", kOptional, kVertical, raster.vertical);
  keys.keyword("MarginPolicy", kOptional, kPolicies, raster.margins);
  keys.flag("DeletePgb", raster.delete_pgb);
}

slot_record read_slot(KeyReader keys) {
  slot_record slot;
  // Optional keys leave these alone, so a slot without them lies at the bottom and ignores its
  // margins, while the background starts at the top and uses them.
  slot.vertical = AxisPosition::end;
  slot.margins = MarginPolicy::ignore;
  slot_read_keys(keys, slot);
  keys.number("X", slot.x);
  keys.number("Y", slot.y);
  keys.text("Color", slot.color);
  keys.keyword("Orientation", kRequired, kOrientations, slot.orientation);
  Operation operation = Operation::overwrite;
  keys.keyword("Operation", kRequired, kOperations, operation);
  // "OverwriteAndKnockout" becomes overwrite with knockout set, and "Or" becomes add without it.
  slot.operation = operation == Operation::add ? RowOperation::add : RowOperation::overwrite;
  slot.knockout = operation == Operation::knockout;
  return slot;
}

}  // namespace

ParamResult slot_read_dictionaries(const device_param& flat, FlatRequest& request) {
  if (flat.value_type != ParamType::dictionary) return ParamResult::wrong_type;
  const device_param* background = entry_named(flat, "Background");
  const device_param* slots = entry_named(flat, "Slots");
  if (!background || !slots) {
    // If both are absent, only Background is named.
    complain(std::string("the key /") + (background ? "Slots" : "Background") + " was not found");
    return ParamResult::out_of_range;
  }
  auto is_dictionary = [](const device_param& one) {
    return one.value_type == ParamType::dictionary;
  };
  // Checked for all slots before any key is read, since KeyReader takes its dictionary for
  // granted. An empty array passes and gives a flat of the background alone.
  if (!is_dictionary(*background) || slots->value_type != ParamType::array ||
      !std::ranges::all_of(entries_of(*slots), is_dictionary)) {
    return ParamResult::wrong_type;
  }
  ParamResult result = ParamResult::accepted;
  KeyReader keys(*background, KeyReader::kBackground, result);
  slot_read_keys(keys, request.background);
  for (const device_param& slot : entries_of(*slots)) {
    // The number is the count of slots read so far, so the first is slot 0. This relies on the
    // request coming in without slots.
    request.slots.push_back(read_slot({slot, static_cast<int>(request.slots.size()), result}));
  }
  return result;
}

}  // namespace rip
