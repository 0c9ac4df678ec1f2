// What the accelerator and the screening manager have in common: parameters that describe a screen,
// and the files through which it is then asked about and downloaded.
#pragma once

#include <algorithm>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "core/devices/device_stubs.h"
#include "host/screening/screening_binding.h"

namespace rip {

// The parameters of these names.
struct ScreenParameters {
  float frequency = 0, angle = 0;
  int32_t index = -1;
  std::string spot_name;
  int32_t is_default = -1, id = -1;
  int32_t cell[4] = {-1, -1, -1, -1};
  int32_t bits = -1;
  int32_t phase[2] = {};
  int32_t colorant = -1;
};

// A chunk whose header agrees with its length.
struct TileChunk {
  uint32_t phase, sequence, row_bytes;
  std::span<const uint8_t> bitmap;

  static std::optional<TileChunk> of(std::span<const uint8_t> bytes);
};

class ScreeningDevice {
 public:
  virtual ~ScreeningDevice() = default;

  // The methods of a device type, for the one instance that can be mounted.
  template <typename Device>
  static constexpr device_type type(int32_t number);

 protected:
  struct screening_param_entry {
    enum Access { kGet = 1, kSet = 2, kBoth = 3, kByName = 6 };  // the last: not in enumerations

    std::string_view name;
    std::variant<int32_t*, float*, std::string*> field;
    Access access = kBoth;
    size_t longest = 0;  // of a text; 0: it keeps its length
    bool boolean = false;
  };
  enum File { kQueryAsk = 1, kQueryResult, kSetupAsk, kSetupResult, kDownload, kNoFile = 0 };

  explicit ScreeningDevice(int32_t first_bit) : first_bit_(first_bit) {}

  virtual int32_t open(std::string_view name, int32_t flags);
  virtual int32_t read(int32_t handle, std::span<uint8_t> data);
  virtual int32_t write(int32_t handle, std::span<const uint8_t> data);
  virtual int32_t close(int32_t handle, bool aborted);
  virtual int32_t seek(int32_t handle, int64_t& position, Whence whence) = 0;  // 0 or -1
  virtual bool is_busy() const { return open_ != kNoFile; }

  // For a result file. `request` is what was written before.
  virtual DeviceError answer(File file, std::span<const uint8_t> request,
                             std::span<uint8_t> data) = 0;
  // Answers how many bytes are taken.
  virtual int32_t download(std::span<const uint8_t> chunk) = 0;
  virtual void end_download() {}
  virtual void break_off() {}                             // before it is dismounted
  virtual DeviceError forget_screens(int32_t index) = 0;  // -1: all
  // After a parameter has been set.
  virtual DeviceError changed(std::string_view name, bool differs);

  // The rows for the screen and the plug-in that both devices have, in this order.
  void add_params(std::initializer_list<screening_param_entry> rows);
  void add_screen_params();
  void add_cache_params();
  void add_cell_params();

  int32_t fail(DeviceError error);
  int32_t outcome(DeviceError error) { return error == DeviceError::none ? 0 : fail(error); }
  int32_t handle_of(int32_t bit) const { return handle_base_ + bit; }
  void end_cycle();

  screening_binding binding_;
  ScreeningCapabilities capabilities_;
  std::string plugin_name_;
  ScreenParameters screen_;
  std::string color_bits_ = std::string(4, 0), accel_bits_ = std::string(4, 0);
  int32_t control_ = 1, colorants_ = 0, dot_radius_ = 0;
  int32_t id_ = -2;  // of the exchange
  File open_ = kNoFile, last_ = kNoFile;

 private:
  template <typename Device>
  struct Methods;

  int32_t remove(std::string_view name);
  ParamResult set_param(const device_param& param);
  ParamResult get_param(device_param& param);
  int32_t start_param();
  bool is_open(int32_t handle) const;

  int32_t handle_base_ = 10000;
  int32_t first_bit_;
  bool exchanged_ = false;
  std::vector<uint8_t> request_;
  std::vector<screening_param_entry> params_;
  size_t next_param_ = 0;
  DeviceError error_ = DeviceError::none;
};

template <typename Device>
struct ScreeningDevice::Methods {
  using Stubs = DeviceStubs<Device>;
  static inline ScreeningDevice* one = nullptr;

  // Keeps the reason of a failure where the type has it.
  template <typename Result>
  static Result told(Result result) {
    Stubs::error = std::exchange(one->error_, DeviceError::none);
    return result;
  }

  static int32_t init(device_entry*) {
    if (one) return Stubs::refuse(DeviceError::limitcheck);
    std::unique_ptr<ScreeningDevice> made = std::make_unique<Device>();
    const DeviceError error = made->changed("Accelerator", true);
    if (error != DeviceError::none) return Stubs::refuse(error);
    one = made.release();
    return Stubs::accept();
  }

  // After a failure it is still mounted, without a plug-in.
  static int32_t dismount(device_entry*) {
    one->break_off();
    if (!one->binding_.release()) return Stubs::refuse();
    delete std::exchange(one, nullptr);
    return Stubs::accept();
  }
};

template <typename Device>
constexpr device_type ScreeningDevice::type(int32_t number) {
  using M = Methods<Device>;
  device_type type =
      M::Stubs::type(number, kDeviceHasNames | kDeviceWriteable | kDeviceNotSearchable);
  type.init_device = M::init;
  type.dismount_device = M::dismount;
  type.open_file = [](device_entry*, const char* name, int32_t flags) {
    return M::told(M::one->open(name ? name : "", flags));
  };
  type.read_file = [](device_entry*, int32_t handle, uint8_t* data, int32_t size) {
    return M::told(M::one->read(handle, {data, size_t(std::max(size, 0))}));
  };
  type.write_file = [](device_entry*, int32_t handle, const uint8_t* data, int32_t size) {
    return M::told(M::one->write(handle, {data, size_t(std::max(size, 0))}));
  };
  type.close_file = [](device_entry*, int32_t handle) {
    return M::told(M::one->close(handle, false));
  };
  type.abort_file = [](device_entry*, int32_t handle) {
    return M::told(M::one->close(handle, true));
  };
  type.seek_file = [](device_entry*, int32_t handle, int64_t* position, Whence whence) {
    return M::told(M::one->seek(handle, *position, whence) + 1);
  };
  type.delete_file = [](device_entry*, const char* name) { return M::told(M::one->remove(name)); };
  type.set_param = [](device_entry*, const device_param* param) {
    return M::told(M::one->set_param(*param));
  };
  type.get_param = [](device_entry*, device_param* param) {
    return M::told(M::one->get_param(*param));
  };
  type.start_param = [](device_entry*) { return M::told(M::one->start_param()); };
  type.status_device = [](device_entry*, device_status_record* status) {
    *status = {1, 0, 0};
    return M::Stubs::accept();
  };
  return type;
}

}  // namespace rip
