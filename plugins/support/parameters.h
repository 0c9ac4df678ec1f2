// Named settings with a type and bounds. A list of them is all that a device needs for its
// configuration: it gives the table of keys, the size of the record and its defaults.
#pragma once

#include <deque>
#include <string>
#include <variant>
#include <vector>

#include "framework/plugin_records.h"

namespace rip::plugin {

class Parameters {
 public:
  using Value = std::variant<bool, int32_t, float, std::string>;
  struct Entry {
    int32_t id;
    std::string name;  // the key, with its '/'
    Value value;
    double minimum;
    double maximum;   // of a text: its most bytes
    uint32_t offset;  // in the record
  };

  // False when the value is out of its own bounds.
  bool add_bool(int32_t id, std::string name, bool value);
  bool add_int(int32_t id, std::string name, int32_t value, int32_t minimum, int32_t maximum);
  bool add_real(int32_t id, std::string name, float value, float minimum, float maximum);
  bool add_text(int32_t id, std::string name, std::string value, uint32_t capacity);
  void clear();

  // Null when there is none of that name and type.
  template <typename Type>
  const Type* get(std::string_view name) const {
    for (const Entry& entry : entries_) {
      const Type* value = entry.name == name ? std::get_if<Type>(&entry.value) : nullptr;
      if (value) return value;
    }
    return nullptr;
  }
  // False, and the old value stays, for another type and for what is out of bounds.
  bool set(std::string_view name, const Value& value);

  std::vector<ConfigKey> keys() const;  // valid until the list is cleared
  uint32_t record_size() const { return record_size_; }
  void write_record(void* record) const;

  // Makes these settings part of a device's configuration, and takes them from one of its records.
  // The second answers false when a value was refused; the others have been taken then.
  void export_to(Parameters& device) const;
  bool import_from(const Parameters& device, const void* record);

 private:
  bool add(Entry entry);

  std::deque<Entry> entries_;
  uint32_t record_size_ = 0;
};

}  // namespace rip::plugin
