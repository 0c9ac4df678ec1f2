// The files that keep screens for later, damaged: that of a run-length screen, a control file or a
// tile file, as the first byte says.
#include <cstring>

#include "core/devices/device_stubs.h"
#include "core/pagedev/buffers/rle_screen_store.h"
#include "core/pagedev/runs/accelerator.h"
#include "core/pagedev/runs/screen_control.h"
#include "tests/fuzz/changed_bytes.h"
#include "tests/runs/fixture.h"

namespace {

using namespace rip;

// Prints once with run lengths and once through the late screening device, then collects the files
// left in both screen folders. The board must be there before the second print.
std::map<std::string, std::string> good_files(RunSession& session) {
  session.add_board();
  for (const char* request :
       {"/RunLength true", "/ScreeningAccelerator /softscreen /ScreeningLate true"}) {
    session.print(request, kNextScreen + std::string(".5 setgray clippath fill"));
  }
  std::map<std::string, std::string> files;
  for (const char* folder : {"RLE Screens", "SCRDB"}) {
    // The map is sorted by name, so a given first byte picks the same file in every run.
    for (const std::string& name : session.files(folder)) files[name] = session.folder().read(name);
  }
  return files;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static RunSession& session = *new RunSession;
  static const auto files = good_files(session);
  if (size == 0) return 0;
  size_t number = 0;
  for (const auto& [name, bytes] : files) {
    // Exactly one file is damaged; with five files, a first byte of 7 picks the one at index 2.
    // The others are written back whole, which also undoes the damage of the run before.
    const bool chosen = number++ == data[0] % files.size();
    session.folder().write(name, chosen ? changed_bytes(bytes, 0, {data + 1, size - 1}) : bytes);
  }
  // Takes the last file listed and strips the folder and its slash, hence the 1 added to the
  // length.
  auto last_of = [](const char* folder) {
    return session.files(folder).back().substr(std::strlen(folder) + 1);
  };
  RleScreen screen;
  // The result is dropped, as refusing a damaged screen is allowed.
  static_cast<void>(rle_screen_read(device_list, last_of("RLE Screens"), screen));
  const std::string control = last_of("SCRDB/G-000001/CONTROL");
  device_entry* manager = screening_device(Screening::late);
  // The order matters: the number is set to 2, then to 1, and only then is the control file named.
  for (const device_param& param :
       {integer_param("UploadGenNum", 2), integer_param("UploadGenNum", 1),
        string_param("UploadControl", control)}) {
    manager->type->set_param(manager, &param);
  }
  // Comes last, since the upload above needs the files that this is to delete.
  delete_screen_control({1, control});
  return 0;
}
