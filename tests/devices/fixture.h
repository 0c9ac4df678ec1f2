// The interpreter with its devices, on a data folder of its own.
#pragma once

#include "core/devices/device.h"
#include "core/devices/files/file_record.h"
#include "core/host_services.h"
#include "tests/interp/fixture.h"
#include "tests/platform/test_folder.h"

namespace rip {

class DevicesTest : public InterpreterTest {
 protected:
  DevicesTest() {
    host_services = {};
    host_services.data_folder = folder_.path();
    init_os_device();
    init_files_and_devices();
  }
  ~DevicesTest() override { shut_down_devices(); }

  TestFolder folder_;
};

}  // namespace rip
