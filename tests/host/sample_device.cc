// An output plug-in made of what the support library gives. One device has nothing of its own; the
// other fills every list, writes its pages as bare bits, and keeps a copy on request.
#include <algorithm>
#include <cstring>

#include "plugins/support/file_back_end.h"
#include "plugins/support/services.h"
#include "plugins/support/trellis.h"

namespace rip::plugin {
namespace {

// Turns page calls into open, write and close requests on an output queue that ends in a file. The
// constructor fills the lists from which questions are answered, and parameters carries the file
// settings between the queue and a page's configuration. PLUGIN hands each selector to frame,
// whose factory makes the two devices; a failed request travels back in call.error.
class RawDevice : public OutputDevice {
 public:
  explicit RawDevice(Trellis& plugin) : plugin_(plugin) {
    std::strcpy(description.name, "Raw");
    description.device_id = 1;
    product_texts = {"", "Raw setter", ""};
    // The last letter takes two bytes in UTF-8, so the text is 31 + 2 = 33 bytes and a limit of 32
    // would fall inside the letter.
    device_texts = {"Thirty-one bytes and one more: é", "Drum"};
    flag = true;
    parameters.add_int(1, "/Passes", 2, 1, 4);
    // Exported after /Passes, which therefore stays the first key, with the file settings behind
    // it.
    queue_.parameters().export_to(parameters);
    dialogs[1] = {7, {{.number = 3, .kind = DialogItem::kList}}, {{3, {"Once", "Twice"}}}};
    errors[kCannotCreate] = {"No file", 0x1001};
    colour_modes.push_back({{.bits = {1}, .arrangement = 4},
                            "DeviceN",
                            "",
                            "Two inks",
                            {{{0, 0, 0}, 1, 1, {"Black", "K"}}, {{1, 0, 0}, 2, 2, {"Red"}}}});
    add_menu_option("Feed", MenuOption::kFeed, 1.5);
    add_menu_option("Keep a copy", MenuOption::kOwn, 0, [this](DeviceCall&) { keep_copy(); });
  }

  void page_open(DeviceCall& call) override {
    queue_.parameters().import_from(parameters, call.page->device_config);
    perform(call, OutputRequest::Action::open);
  }

  void page_lines(DeviceCall& call) override {
    while (call.lines_taken < call.lines_available) {
      const int64_t lines = std::min(call.band_height, call.lines_available - call.lines_taken);
      const auto* band = reinterpret_cast<const uint8_t*>(
          call.buffers[call.lines_taken / call.band_height % call.buffer_count]);
      perform(call, OutputRequest::Action::write,
              {band, size_t(lines * call.page->data_width / 8)});
      call.lines_done = call.lines_taken += lines;
    }
  }

  bool page_finish(DeviceCall& call, bool abort) override {
    if (!abort) perform(call, OutputRequest::Action::close);
    return false;
  }

  void loaded_media(LoadedMedia& media) override { media.remaining = 12; }

 private:
  void perform(DeviceCall& call, OutputRequest::Action action, std::span<const uint8_t> data = {}) {
    OutputRequest& request = *queue_.make_request();
    request.action = action;
    request.data.assign(data.begin(), data.end());
    queue_.submit_and_wait(request);
    // The status is read before the request is released. Success leaves call.error alone, so an
    // earlier failure is not wiped out.
    if (request.status) call.error = 0x3000 + request.status;
    queue_.release(request);
  }

  // The copy ends in four zeros and the code of the operator's language.
  void keep_copy() {
    const std::string page = *queue_.parameters().get<std::string>("/FileFolder") +
                             *queue_.parameters().get<std::string>("/FileName");
    const std::string copy = page + ".kept";
    fwError* error = host::FwErrorNew();
    FpDiskFreeInfo disk = {};
    if (host::FwFileDiskFree(error, page.c_str(), &disk) && (disk.free[0] || disk.free[1]) &&
        host::FwFileCopy(error, page.c_str(), copy.c_str(), 0)) {
      const int32_t file = host::FwFileOpen(error, copy.c_str(), 4);
      auto* ending = static_cast<char*>(host::FcMemAlloc(7, 6));
      // The first four bytes are not written here, so their zeros come from the allocation.
      std::memcpy(ending + 4, host::FwLocaleCode(), 3);
      int64_t position = 0, size = 0;
      // Seeking 0 from the end also sets position to the old length, which the report uses.
      host::FwFileSeek(error, file, &position, 2);
      host::FwFileWrite(error, file, ending, 7);
      host::FwFileExtent(error, file, &size);
      host::FwFileClose(error, file);
      host::FcMemFree(ending);
      plugin_.report("From %d to %d bytes\n", int(position), int(size));
    }
    if (!host::FwErrorIsClear(error)) plugin_.report("No copy\n");
    host::FwErrorFree(error);
  }

  Trellis& plugin_;
  FileBackEnd file_;
  OutputQueue queue_{file_};
};

constexpr uint32_t kServices[] = {0x2001, 0x2002, 0x2004, 0x3001, 0x3003, 0x3004, 0x3005,
                                  0x3006, 0x3007, 0x300E, 0x4001, 0x4002, 0x7031};

Trellis frame({"! Sample", 1, 0, 0, "Bare bits", kServices}, [](Trellis& trellis) {
  std::vector<std::unique_ptr<OutputDevice>> devices;
  std::strcpy(devices.emplace_back(std::make_unique<OutputDevice>())->description.name, "Bare");
  devices.push_back(std::make_unique<RawDevice>(trellis));
  return devices;
});

}  // namespace
}  // namespace rip::plugin

RIP_PLUGIN_EXPORT int16_t PLUGIN(int16_t selector, void* context, void* parameters) {
  return rip::plugin::frame.call(rip::Selector(selector), context, parameters);
}
