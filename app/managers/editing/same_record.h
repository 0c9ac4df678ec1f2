// Whether an edit has changed a record.
#pragma once

#include "framework/config/config_resources.h"
#include "framework/config/config_text.h"

namespace rip {

// By what their files would hold.
inline bool IsSameRecord(const FwCfgRecordDescriptor& descriptor, const void* one,
                         const void* other) {
  return FwCfgFormat(ConfigTreeOf(descriptor, one)) == FwCfgFormat(ConfigTreeOf(descriptor, other));
}

}  // namespace rip
