// The interpreter with the devices that flats need, in front of a controller that keeps its pages.
#pragma once

#include "core/pagedev/buffers/page_buffer_device.h"
#include "core/pagedev/slots/flat_device.h"
#include "tests/pagedev/fixture.h"

namespace rip {

// Page buffers are files of the data folder, on the device "pages".
class FlatSession : public PagesTest {
 public:
  FlatSession() {
    mount("flatout", flat_device_type);
    mount("pages", page_buffer_device_type);
    mount("raster-rdwr-flat", page_buffer_device_type);
    run("{ (%pages%) (%raster-rdwr-flat%) } { << /IODevice (os) >> setdevparams } forall");
  }
  void TestBody() override {}

  std::string folder() const { return folder_ / ""; }
  // Answers the error, if there is one.
  std::string assemble(const std::string& background, const std::string& slots) {
    kept_pages.clear();
    return run("save (%flatout%) << /Flat << /Background << /Device (pages) " + background +
               " >> /Slots [" + slots +
               "] >> >> { setdevparams (%flatout%) (w) file closefile } stopped "
               "{ clear $error /errorname get } { restore } ifelse");
  }

 private:
  static void mount(const char* name, device_type& type) {
    device_entry* device = device_entry_create(name);
    if (!device || !device_entry_set_type(device, &type) || type.init_device(device) < 0) abort();
    device->flags |= kDeviceMounted | type.flags;
  }
};

}  // namespace rip
