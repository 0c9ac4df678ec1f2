// Calls on the two screening devices in any order, three bytes for each. Whatever they were, a page
// goes through the board afterwards.
#include <cstdlib>

#include "core/devices/device_stubs.h"
#include "core/pagedev/runs/accelerator.h"
#include "tests/runs/fixture.h"

namespace {

using namespace rip;

constexpr const char* kFiles[] = {"query-ask.000001", "query-res.000001", "setup-ask.000001",
                                  "setup-res.000001", "setup-dld.000001", "setup-ask.000100",
                                  "setup-res.000100", "rlebnd-write",     "bitmap-write",
                                  "bitmap-read",      "screendel.all",    "screendel.000001"};
constexpr const char* kNumbers[] = {
    "ImageWidth", "ImageHeight",      "BandWidth",       "BandHeight",   "NumberColorants",
    "ScreenR1",   "ScreenR3",         "ScreenIndex",     "ScreenId",     "RleBits",
    "Contone",    "ScanLineComplete", "RleScreenGenNum", "UploadGenNum", "DeleteGenNum"};
constexpr const char* kTexts[] = {"RleScreenControl", "UploadControl", "DeleteControl",
                                  "Accelerator"};
constexpr int32_t kValues[] = {0, 1, 2, 8, 32, 64, -1, 1000000, INT32_MAX, INT32_MIN};

// The remainder makes any byte a valid index, and the length of the table is deduced from the
// argument.
template <typename Value, size_t count>
Value one_of(const Value (&values)[count], size_t choice) {
  return values[choice % count];
}

// Performs one call on the device. The byte a mostly picks a name or handle and b the contents or
// variant; what the device answers is ignored, except for a handle from opening.
void call(device_entry* device, std::vector<int32_t>& handles, size_t what, uint8_t a, uint8_t b) {
  const device_type& type = *device->type;
  // Counts back from the newest handle: with three handles, a = 0 gives the last and a = 1 the
  // middle one. Handles stay listed after closing, so calls on closed files occur too. While the
  // list is empty, a itself serves as a handle that was never given out.
  const int32_t handle = handles.empty() ? a : handles[handles.size() - 1 - a % handles.size()];
  uint32_t chunk[13] = {48, 0, b, b % 3u, 1, 1, b % 2 ? 4u : b, 4};
  // If b is a multiple of 4, the length is b / 4, from 0 to 63. Otherwise it is 4 bytes for a
  // remainder of 2, and the full 52 bytes of chunk for 1 or 3. The copy is limited to the shorter
  // of the two, as 63 exceeds 52.
  Samples bytes(b % 4 ? (b % 4 == 2 ? 4 : sizeof chunk) : b / 4);
  std::copy_n(reinterpret_cast<uint8_t*>(chunk), std::min(bytes.size(), sizeof chunk),
              bytes.begin());
  int64_t position = b % 4;
  // The values of b below 128 give numbers and the rest texts, among them an empty one and one
  // that climbs out of its folder.
  device_param param = b < 128 ? integer_param(one_of(kNumbers, a), one_of(kValues, b))
                               : string_param(one_of(kTexts, a), one_of({"", "a", "../b"}, b));
  switch (what) {
    case 0:
      // Only a result of 0 or more is a handle; a failed opening leaves the list as it was.
      if (const int32_t opened =
              type.open_file(device, one_of(kFiles, a), b % 2 ? kOpenRead : kOpenWrite);
          opened >= 0)
        handles.push_back(opened);
      return;
    case 1:
      return void(type.write_file(device, handle, bytes.data(), int32_t(bytes.size())));
    case 2:
      return void(type.read_file(device, handle, bytes.data(), int32_t(bytes.size())));
    case 3:
      return void((b % 2 ? type.abort_file : type.close_file)(device, handle));
    case 4:
      return void(type.seek_file(device, handle, &position, Whence::start));
    case 5:
      return void(type.delete_file(device, one_of(kFiles, a)));
    // Both 6 and 7 arrive here, so parameters are set twice as often as any other call is made.
    default:
      return void(type.set_param(device, &param));
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static RunSession& session = *new RunSession;
  session.add_board(size % 2 ? "contone" : "");
  // One list for each device, so that a handle is used only on the device that gave it.
  std::vector<int32_t> handles[2];
  auto device = [](int which) {
    return screening_device(which ? Screening::late : Screening::early);
  };
  // The top bit of the first byte picks the device and the low three bits the call: 131 closes or
  // aborts a file on the late device. One or two bytes left at the end are ignored.
  for (size_t i = 0; i + 3 <= size; i += 3) {
    call(device(data[i] >> 7), handles[data[i] >> 7], data[i] % 8, data[i + 1], data[i + 2]);
  }
  // The page below goes through the early device, so the files left open there are aborted first.
  // The list may still hold closed handles, which the device must bear.
  for (int32_t handle : handles[0]) device(0)->type->abort_file(device(0), handle);
  if (session.print("/ScreeningAccelerator /softscreen /PageSize [9 9]", "").size() != 1)
    std::abort();
  // The session lives on, so without this the folder would gain a page with each input.
  std::filesystem::remove(session.path(session.pages[0]));
  return 0;
}
