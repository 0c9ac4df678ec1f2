// The record of this instance.
#include "remote/server/instance_record.h"

#include <span>

#include "core/host_services.h"
#include "framework/config/config_resources.h"
#include "framework/format.h"
#include "platform/process.h"

namespace rip {
namespace {

struct RIPInstanceDetails {
  ConfigText<64> name;
  ConfigText<2048> control = {}, root_context = {};
};
constexpr ConfigKey kKeys[] = {RIP_KEY(RIPInstanceDetails, name, "/RemoteName"),
                               RIP_KEY(RIPInstanceDetails, control, "/RIPControlIOR"),
                               RIP_KEY(RIPInstanceDetails, root_context, "/RootContextIOR")};
constexpr FwCfgRecordDescriptor kRecord = {"RIPInstanceDetails", kKeys};
constexpr FwCfgRecordDescriptor kNameAlone = {kRecord.name, std::span(kKeys).first(1)};
constexpr const char* kFile = "%os%Config/RIPInstance";

}  // namespace

std::string read_instance_name(int number) {
  RIPInstanceDetails details;
  if (ReadConfigRecord(kFile, kNameAlone, &details) != FwCfgResult::ok) {
    details.name = FwFormat(FormatMode::plain, "%s (%s:%d)", host_services.product_name,
                            platform::host_name(), number);
  }
  return details.name.text();
}

void write_instance_record(const std::string& name, const std::string& control_reference) {
  const RIPInstanceDetails details = {name, control_reference};
  WriteConfigRecord(kFile, kRecord, &details);
}

}  // namespace rip
