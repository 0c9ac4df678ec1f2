// The plug-in that writes pages as TIFF files.
#include "plugins/support/trellis.h"
#include "plugins/tiffout/tiff_device.h"

namespace rip::plugin::tiffout {
namespace {

// One frame with static lifetime keeps the state between calls: PLUGIN only casts the selector and
// hands everything on to it. When the frame wants its devices it runs the lambda, which gives it a
// single TiffDevice built with that same frame.
constexpr uint32_t kServices[] = {
    0x2001,                                  // FwErrorNew
    0x2002,                                  // FwErrorFree
    0x3008,                                  // FwFileRename
    0x3009,                                  // FwFileDelete
    0x300A,                                  // FwDirCreatePath
    0x2008, 0x7001, 0x7009, 0x700A, 0x700B,  // the texts of errors
};

// The identity holds pointers and a span, not copies, so what they refer to must last as long as
// the frame.
Trellis frame({.banner = "! Tessarine TIFF Plugin",
               .major = 3,
               .minor = 10,
               .revision = 1,
               .notice = "Pages as TIFF files",
               .services = kServices},
              [](Trellis& trellis) {
                std::vector<std::unique_ptr<OutputDevice>> devices;
                devices.push_back(std::make_unique<TiffDevice>(trellis));
                return devices;
              });

}  // namespace
}  // namespace rip::plugin::tiffout

RIP_PLUGIN_EXPORT int16_t PLUGIN(int16_t selector, void* context, void* parameters) {
  return rip::plugin::tiffout::frame.call(rip::Selector(selector), context, parameters);
}
