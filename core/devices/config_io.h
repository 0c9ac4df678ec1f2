// Configuration files on a device, under the names that jobs have for them.
#pragma once

#include "framework/config/config_files.h"

namespace rip {

struct device_entry;

// Temporary files lie in the device's "tmp/".
class DeviceCfgIo : public FwCfgIo {
 public:
  explicit DeviceCfgIo(device_entry& device) : device_(device) {}

  bool read(fwError& error, const std::string& name, std::string& text) const override;
  bool write(fwError& error, const std::string& name, std::string_view text) const override;
  bool replace(fwError& error, const std::string& from, const std::string& to) const override;
  void remove(const std::string& name) const override;
  std::string temporary_folder(const std::string&) const override { return "tmp/"; }

 private:
  bool fail(fwError& error, const std::string& name) const;

  device_entry& device_;
};

}  // namespace rip
