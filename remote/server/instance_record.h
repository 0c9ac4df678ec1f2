// Config/RIPInstance: the name that the operator has given this RIP, and how it is reached.
#pragma once

#include <string>

namespace rip {

// Without a record it is made of product, host and number.
std::string read_instance_name(int number);
void write_instance_record(const std::string& name, const std::string& control_reference);

}  // namespace rip
