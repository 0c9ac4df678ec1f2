// Descriptions of remote calls, written as in a settings file, become requests. Nobody is called.
// links: rip_remote
#include <cstdint>
#include <deque>
#include <string>
#include <vector>

#include "core/devices/device_stubs.h"
#include "framework/config/config_text.h"
#include "remote/bridge/description.h"
#include "remote/bridge/invocation.h"
#include "remote/bridge/values.h"
#include "remote/system/orb.h"

namespace {

using namespace rip;
using Type = FwCfgNode::Type;
using Records = std::deque<std::vector<device_param>>;

// Drops one leading slash: the test gives 0 or 1, which is the offset for substr, so "/name"
// becomes "name" and an empty text stays empty. The view points into the node and lasts no longer
// than the tree does.
std::string_view plain_text(const FwCfgNode& node) {
  return std::string_view(node.text).substr(node.text.starts_with('/'));
}

// Converts a node and, by recursion, whatever it contains. The entries of a container are kept in
// records, to which the returned param merely points, so records must outlive the param.
device_param param_of(const FwCfgNode& node, std::string_view key, Records& records) {
  if (node.type == Type::integer) return integer_param(key, node.integer);
  if (node.type == Type::real) return real_param(key, node.real);
  if (node.type == Type::boolean) return boolean_param(key, node.boolean);
  if (!node.is_container()) return string_param(key, plain_text(node));
  // Keyed members alternate between key and value, so i starts at 1 and steps by 2, taking its key
  // from i - 1. A last key without a value is passed over. An array starts at 0 and steps by 1.
  const bool keyed = node.type != Type::array;
  // The recursion below appends to records while this reference is in use. A deque keeps
  // references to its elements valid when it grows at the end, which a vector of vectors would
  // not.
  std::vector<device_param>& entries = records.emplace_back();
  for (size_t i = keyed; i < node.members.size(); i += 1 + keyed) {
    entries.push_back(
        param_of(node.members[i], keyed ? plain_text(node.members[i - 1]) : "", records));
  }
  device_param param = named_param(key, keyed ? ParamType::dictionary : ParamType::array);
  // The address is taken after the loop, because push_back may have moved the entries until then.
  param.value.entries = entries.data();
  param.length = static_cast<int32_t>(entries.size());
  return param;
}

IorRegistry start() {
  rip_corba_init_orb(1, "127.0.0.1", "127.0.0.1", 0);
  const CORBA::Object_var nobody = rip_orb()->string_to_object("corbaloc::127.0.0.1:1/nobody");
  return {{"probe", CORBA::String_var(rip_orb()->object_to_string(nobody)).in()}};
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // A static, so that the ORB is initialised once per process and not for each input.
  static const IorRegistry registry = start();
  FwCfgNode root;
  FwCfgError cause;
  if (FwCfgParse({reinterpret_cast<const char*>(data), size}, root, cause) != FwCfgResult::ok)
    return 0;
  try {
    Records records;
    const corba_invocation call = corba_parse_invoke_method(param_of(root, "", records), registry);
    // Each argument is also turned back into a param. The result is dropped, since the conversion
    // itself is what is tried.
    for (CORBA::ULong i = 0; i < call.request->arguments()->count(); ++i) {
      corba_result_to_param(*call.request->arguments()->item(i)->value());
    }
  } catch (const Refusal&) {
    // That is its right.
  }
  return 0;
}
