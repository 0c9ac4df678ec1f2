// What has been read from a colour space or a rendering dictionary, and the store that keeps it.
//
// Chains are built anew after every restore, and tables are large. So records are found again by
// the contents of what they were read from, for as long as the objects live that they refer to.
#pragma once

#include <functional>

#include "core/colour/shared_record.h"
#include "core/interp/object.h"

namespace rip {

class parsed_record : public shared_record {
 public:
  // False after raising an error. Numbers and tables are copied, so that nothing changes once it
  // has been checked.
  [[nodiscard]] virtual bool read(const ps_object& object) = 0;
  // False when what the record has read isn't to be had any more.
  virtual bool can_be_read_again() const { return true; }

  // For every object that it keeps.
  void refer_to(const ps_object& object);
  bool outlives_restore(int level) const { return level >= level_; }

 private:
  int level_ = 0;  // the lowest save level at which all of those exist
};

// The record of an object with these contents; `create` makes an empty one. Null after an error.
Shared<parsed_record> parsed_record_get(const ps_object& object,
                                        const std::function<parsed_record*()>& create);

// At start-up: there are none, whatever an earlier run has left.
void parsed_records_init();
void parsed_records_restore(int level);
// Those that nobody uses. True when there were any.
bool parsed_records_purge();

}  // namespace rip
