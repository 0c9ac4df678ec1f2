// Types that PostScript describes, and its values as those of a request and back. These throw a
// Refusal, or what the ORB has against a type.
#pragma once

#include <omniORB4/CORBA.h>

#include <optional>
#include <string>
#include <vector>

#include "core/devices/device.h"

namespace rip {

struct DescribedType {
  CORBA::TCKind kind;
  CORBA::TypeCode_var code = {};
  std::vector<DescribedType> parts = {};  // a struct's members, or what a sequence is of
  std::string member_name = {};
};
DescribedType corba_parse_type(const device_param& description);

// Without a value it is the type's default. `count` adds up the values of one call, which has a
// limit.
CORBA::Any corba_convert_type_value(const DescribedType& type, const device_param* value,
                                    size_t& count);

// Nothing for a type that PostScript can't be given. A text stays in the any.
std::optional<device_param> corba_result_to_param(const CORBA::Any& value);

}  // namespace rip
