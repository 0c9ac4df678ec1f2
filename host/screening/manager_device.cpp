// The screening manager device: what the accelerator would be told goes into the screen database.
#include <cstring>

#include "core/pagedev/runs/accelerator.h"
#include "host/plugins/plugin_list.h"
#include "host/screening/screen_database.h"
#include "host/screening/screening_devices.h"

namespace rip {
namespace {

// Answers the requests made of a screening device from a ScreenDatabase instead of a plug-in.
// Opening a file first makes sure that there is a generation number; a set-up request then asks
// the database whether the tile is wanted, and its chunks are passed on to be stored. Parameters
// double as commands: changed() writes, deletes or uploads a control file when its name is set.
// The generation numbers are read from fields at that moment, so they must be set before the
// names.
class Manager final : public ScreeningDevice {
 public:
  Manager();

 private:
  int32_t open(std::string_view name, int32_t flags) override {
    // The first open scans the database for a free number. Later ones find generation_ at 0 or
    // above and skip the scan, which would empty the table.
    return outcome(find_generation()) < 0 ? -1 : ScreeningDevice::open(name, flags);
  }
  int32_t seek(int32_t, int64_t&, Whence) override { return fail(DeviceError::unregistered); }
  DeviceError answer(File file, std::span<const uint8_t>, std::span<uint8_t> data) override;
  int32_t download(std::span<const uint8_t> chunk) override {
    // The database takes a chunk whole or fails, so success reports the full length.
    return outcome(database_.screen_db_write_chunk(chunk)) < 0 ? -1 : int32_t(chunk.size());
  }
  void end_download() override {
    // A tile whose last chunk has not arrived loses its table entry here.
    database_.end_download();
    end_cycle();
  }
  DeviceError forget_screens(int32_t) override {
    // The index is ignored: the whole table is emptied, and the references its entries had counted
    // are given back.
    database_.empty_table();
    return DeviceError::none;
  }
  DeviceError changed(std::string_view name, bool differs) override;

  DeviceError find_generation() {
    return generation_ < 0 ? database_.screen_db_scan(-1, generation_) : DeviceError::none;
  }

  DeviceError start_generation();

  ScreenDatabase database_;
  std::string control_name_, upload_name_, delete_name_;
  int32_t generation_ = -1, upload_generation_ = -1, delete_generation_ = -1;
  // Callers may offer a buffer. It has its own.
  std::string scratch_;
  int32_t scratch_length_ = 0;
};

Manager::Manager() : ScreeningDevice(20) {
  using Row = screening_param_entry;
  constexpr size_t kLongestName = 20;
  add_params({{"MaxBandSizeBytes", &capabilities_.band_bytes, Row::kGet},
              {"MaxBandScanlines", &capabilities_.band_lines, Row::kGet},
              {"ColorBits", &color_bits_},
              {"ScreenAccelBits", &accel_bits_},
              {"Control", &control_}});
  add_screen_params();
  add_cache_params();
  add_params({{"Accelerator", &plugin_name_, Row::kBoth, 99},
              {"Contone", &capabilities_.contone, Row::kByName},
              {"RleScreenControl", &control_name_, Row::kSet, kLongestName},
              {"RleScreenGenNum", &generation_, Row::kByName},
              {"UploadControl", &upload_name_, Row::kSet, kLongestName},
              {"UploadGenNum", &upload_generation_, Row::kSet},
              {"UploadScratch", &scratch_, Row::kSet},
              {"UploadScratchLen", &scratch_length_, Row::kSet},
              {"DeleteControl", &delete_name_, Row::kSet, kLongestName},
              {"DeleteGenNum", &delete_generation_, Row::kSet}});
  add_cell_params();
}

DeviceError Manager::answer(File file, std::span<const uint8_t>, std::span<uint8_t> data) {
  if (file != kSetupResult) return DeviceError::none;
  bool wanted = false;
  const DeviceError error = database_.screen_db_setup(generation_, id_, screen_, wanted);
  // The answer is a word of ones for a wanted tile and of zeros otherwise, also after an error. A
  // shorter buffer is filled as far as it goes.
  std::ranges::fill(data.first(std::min<size_t>(data.size(), 4)), wanted ? 0xFF : 0);
  return error;
}

// After one that is refused the next request looks for a free one.
DeviceError Manager::start_generation() {
  int32_t free = 0;
  // Scanning with a number of its own deletes the control files of that generation and later ones.
  // The free number it finds is not used, since the caller has chosen one.
  const DeviceError error = database_.screen_db_scan(generation_, free);
  if (error != DeviceError::none) generation_ = -1;
  return error;
}

DeviceError Manager::changed(std::string_view name, bool differs) {
  // Setting a name is the command itself, so it is carried out even when the name is the same as
  // before.
  if (name == "RleScreenControl")
    return database_.screen_db_write_control(generation_, control_name_);
  if (name == "DeleteControl")
    return database_.screen_db_delete_control(delete_generation_, delete_name_);
  if (name == "UploadControl") return database_.screen_db_upload(upload_generation_, upload_name_);
  // Screens of another generation are of no use to the new one, so the accelerator is emptied. The
  // 0 leaves its bit depth as it is.
  if (name == "UploadGenNum" && differs) return database_.screen_db_clear_accelerator(0);
  // A negative number asks for a free one; one from 0 up is taken as given, and the next line
  // starts it if it differs.
  if (name == "RleScreenGenNum" && generation_ < 0) return find_generation();
  if (name == "RleScreenGenNum" && differs) return start_generation();
  return ScreeningDevice::changed(name, differs);
}

}  // namespace

constinit device_type screening_manager_type =
    ScreeningDevice::type<Manager>(kScreeningManagerDevice);

void mount_screening_devices() {
  // Without a screening plug-in neither device appears.
  if (!plugin_find(PluginKind::screening, "")) return;
  device_mount_own("screeningaccelerator", screening_accelerator_type);
  device_mount_own("screeningmanager", screening_manager_type);
}

}  // namespace rip
