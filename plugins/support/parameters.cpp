// In a record each value has whole words, one behind the other.
#include "plugins/support/parameters.h"

#include <algorithm>
#include <cstring>

namespace rip::plugin {
namespace {

using Entry = Parameters::Entry;
using Value = Parameters::Value;

uint32_t size_in_record(const Entry& entry) {
  const bool text = std::holds_alternative<std::string>(entry.value);
  return text ? (uint32_t(entry.maximum) + 1 + 3) / 4 * 4 : 4;
}

bool accepts(const Entry& entry, const Value& value) {
  if (value.index() != entry.value.index()) return false;
  double measure = 0;
  if (const auto* integer = std::get_if<int32_t>(&value)) measure = *integer;
  if (const auto* real = std::get_if<float>(&value)) measure = *real;
  if (const auto* text = std::get_if<std::string>(&value)) measure = double(text->size());
  return measure >= entry.minimum && measure <= entry.maximum;
}

template <typename Word>
Word word_at(const char* place) {
  Word word;
  std::memcpy(&word, place, sizeof word);
  return word;
}

Value read_value(const Entry& entry, const void* record) {
  const char* place = static_cast<const char*>(record) + entry.offset;
  if (std::holds_alternative<bool>(entry.value)) return word_at<int32_t>(place) != 0;
  if (std::holds_alternative<int32_t>(entry.value)) return word_at<int32_t>(place);
  if (std::holds_alternative<float>(entry.value)) return word_at<float>(place);
  return std::string(place, strnlen(place, size_in_record(entry)));
}

}  // namespace

bool Parameters::add(Entry entry) {
  if (!accepts(entry, entry.value)) return false;
  entry.offset = record_size_;
  record_size_ += size_in_record(entry);
  entries_.push_back(std::move(entry));
  return true;
}

bool Parameters::add_bool(int32_t id, std::string name, bool value) {
  return add({id, std::move(name), value, 0, 0, 0});
}

bool Parameters::add_int(int32_t id, std::string name, int32_t value, int32_t minimum,
                         int32_t maximum) {
  return add({id, std::move(name), value, double(minimum), double(maximum), 0});
}

bool Parameters::add_real(int32_t id, std::string name, float value, float minimum, float maximum) {
  return add({id, std::move(name), value, minimum, maximum, 0});
}

bool Parameters::add_text(int32_t id, std::string name, std::string value, uint32_t capacity) {
  return add({id, std::move(name), std::move(value), 0, double(capacity), 0});
}

void Parameters::clear() {
  entries_.clear();
  record_size_ = 0;
}

bool Parameters::set(std::string_view name, const Value& value) {
  for (Entry& entry : entries_) {
    if (entry.name != name || !accepts(entry, value)) continue;
    entry.value = value;
    return true;
  }
  return false;
}

std::vector<ConfigKey> Parameters::keys() const {
  constexpr ConfigKind kKinds[] = {ConfigKind::boolean, ConfigKind::integer, ConfigKind::real,
                                   ConfigKind::text};
  // A key's bounds are integers.
  auto bound = [](double value) {
    return int32_t(std::clamp<double>(value, INT32_MIN, INT32_MAX));
  };
  std::vector<ConfigKey> keys;
  for (const Entry& entry : entries_) {
    ConfigKey key = {kKinds[entry.value.index()], entry.name.c_str(), entry.offset};
    if (key.kind == ConfigKind::text) {
      key.size = size_in_record(entry);
    } else {
      key.lower = bound(entry.minimum);
      key.upper = bound(entry.maximum);
    }
    keys.push_back(key);
  }
  return keys;
}

void Parameters::write_record(void* record) const {
  for (const Entry& entry : entries_) {
    char* place = static_cast<char*>(record) + entry.offset;
    std::memset(place, 0, size_in_record(entry));
    auto put = [&](auto word) { std::memcpy(place, &word, sizeof word); };
    if (const auto* flag = std::get_if<bool>(&entry.value)) put(int32_t{*flag});
    if (const auto* integer = std::get_if<int32_t>(&entry.value)) put(*integer);
    if (const auto* real = std::get_if<float>(&entry.value)) put(*real);
    if (const auto* text = std::get_if<std::string>(&entry.value)) text->copy(place, text->size());
  }
}

void Parameters::export_to(Parameters& device) const {
  for (const Entry& entry : entries_) device.add(entry);
}

bool Parameters::import_from(const Parameters& device, const void* record) {
  bool all = true;
  for (Entry& entry : entries_) {
    const auto field = std::ranges::find(device.entries_, entry.id, &Entry::id);
    if (field == device.entries_.end()) continue;
    Value value = read_value(*field, record);
    if (std::holds_alternative<float>(entry.value) && std::holds_alternative<int32_t>(value)) {
      value = float(std::get<int32_t>(value));
    }
    all = set(entry.name, value) && all;
  }
  return all;
}

}  // namespace rip::plugin
