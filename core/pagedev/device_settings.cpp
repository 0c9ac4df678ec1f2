// What jobs may change about an output device for their own pages.
#include "core/pagedev/device_settings.h"

#include <algorithm>

#include "framework/config/config_records.h"

namespace rip {

namespace {

// Lets a parameter change one field of a configuration record. set_device_setting looks up the
// key, tests an integer against its range and wraps the value, converted here, in a dictionary of
// one entry. FwCfgReadKeys then writes it to the record, and its result becomes the answer to the
// job. Arrays are converted member by member, through recursion.
FwCfgNode node_of(const device_param& param) {
  switch (param.value_type) {
    case ParamType::boolean:
      return FwCfgNode(param.value.boolean != 0);
    case ParamType::integer:
      return FwCfgNode(param.value.integer);
    case ParamType::real:
      return FwCfgNode(param.value.real);
    case ParamType::string:
      return FwCfgNode(FwCfgNode::Type::string, param.text());
    case ParamType::array: {
      FwCfgNode array(FwCfgNode::Type::array);
      for (int32_t i = 0; i < param.length; ++i) {
        array.members.push_back(node_of(param.value.entries[i]));
      }
      return array;
    }
    default:
      return FwCfgNode();  // a dictionary, which no key takes
  }
}

}  // namespace

ParamResult set_device_setting(std::span<const ConfigKey> keys, std::span<uint32_t> record,
                               const device_param& param) {
  auto key = std::find_if(keys.begin(), keys.end(), [&](const ConfigKey& one) {
    // The key's first character is passed over, so "/Duplex" would match "Duplex"; an empty key
    // has none to pass.
    return one.key[0] && one.key + 1 == param.key();
  });
  if (key == keys.end() || record.empty()) return ParamResult::ignored;
  // Equal bounds mean no range. With 1 and 4, an integer 5 is refused before the record is
  // touched.
  bool ranged = key->lower != key->upper && param.value_type == ParamType::integer;
  if (ranged && (param.value.integer < key->lower || param.value.integer > key->upper)) {
    return ParamResult::out_of_range;
  }
  FwCfgNode dictionary;
  FwCfgNodeAdd(dictionary, param.key(), node_of(param));
  // Only the key that was found goes along, as the dictionary has no entry for the others.
  switch (FwCfgReadKeys(dictionary, std::span(&*key, 1), record.data())) {
    case FwCfgResult::ok:
      return ParamResult::accepted;
    case FwCfgResult::too_long:
    case FwCfgResult::array_short:
      return ParamResult::out_of_range;
    default:
      return ParamResult::wrong_type;
  }
}

}  // namespace rip
