// The screen-information device.
#include "core/pagedev/runs/screen_info_device.h"

#include <optional>
#include <utility>

#include "core/devices/device_stubs.h"
#include "core/interp/errors.h"

namespace rip {
namespace {

using Info = DeviceStubs<struct ScreenInfoDevice>;

constexpr int32_t kHandle = 1;

// What has been said of the next screen.
struct Announcement {
  std::optional<int32_t> index, id;
  std::optional<float> frequency, angle;
  std::optional<bool> is_default;
  std::string spot_name;
  int32_t colorant = -1;
} next;

std::optional<RleScreen> open_screen;
RleScreenList screens;
std::span<const uint16_t> lent_orders;
std::span<const uint32_t> lent_paper_pixels;

int32_t info_delete(device_entry*, const char*) {
  open_screen.reset();
  screens.clear();
  return Info::accept();
}

int32_t info_init(device_entry* device) {
  next = {};
  return info_delete(device, "");
}

int32_t info_open(device_entry*, const char*, int32_t flags) {
  if (flags != kOpenWrite || open_screen || !next.index || !next.frequency || !next.angle ||
      !next.is_default) {
    return Info::refuse();
  }
  rle_screen_record& record = open_screen.emplace().record;
  record = {nullptr, *next.index, *next.frequency, *next.angle, next.id.value_or(0), next.colorant,
            {},      {}};
  set_page_text(record.name, next.spot_name);
  return Info::accept(kHandle);
}

int32_t info_write(device_entry*, int32_t handle, const uint8_t* data, int32_t size) {
  if (handle != kHandle || !open_screen || size != kRleDescriptionBytes) return Info::refuse();
  const rle_screen_description description =
      rle_description_from(std::span<const uint8_t, kRleDescriptionBytes>(data, size_t(size)));
  if (2 * int64_t{description.pixels} != std::ssize(lent_orders)) return Info::refuse();
  open_screen->record.description = description;
  open_screen->orders.assign(lent_orders.begin(), lent_orders.end());
  open_screen->paper_pixels.assign(lent_paper_pixels.begin(), lent_paper_pixels.end());
  return Info::accept(size);
}

int32_t info_close(device_entry*, int32_t handle) {
  if (handle != kHandle || !open_screen) return Info::refuse();
  screens.push_front(*std::exchange(open_screen, {}));
  next.index = next.id = {};
  next.frequency = next.angle = {};
  next.is_default = {};
  return Info::accept();
}

ParamResult info_set_param(device_entry*, const device_param* param) {
  const std::string_view key = param->key();
  const bool counts = key == "ScreenIndex" || key == "ScreenId" || key == "ScreenColorant";
  const bool measures = key == "ScreenFrequency" || key == "ScreenAngle";
  const ParamType type = counts                    ? ParamType::integer
                         : measures                ? ParamType::real
                         : key == "ScreenSpotName" ? ParamType::string
                         : key == "ScreenDefault"  ? ParamType::boolean
                                                   : ParamType::null;
  Info::refuse();
  if (type == ParamType::null) return ParamResult::ignored;
  if (type != param->value_type) return ParamResult::wrong_type;
  if (counts ? param->value.integer < 0 : type == ParamType::string && param->length > 255) {
    return ParamResult::out_of_range;
  }
  if (key == "ScreenIndex") next.index = param->value.integer;
  if (key == "ScreenId") next.id = param->value.integer;
  if (key == "ScreenColorant") next.colorant = param->value.integer;
  if (measures) (key == "ScreenAngle" ? next.angle : next.frequency) = param->value.real;
  if (type == ParamType::string) next.spot_name = param->text();
  if (type == ParamType::boolean) next.is_default = param->value.boolean != 0;
  Info::accept();
  return ParamResult::accepted;
}

}  // namespace

constinit device_type screen_info_device_type = [] {
  device_type type = Info::type(14, kDeviceWriteable);
  type.init_device = info_init;
  type.open_file = info_open;
  type.write_file = info_write;
  type.close_file = type.abort_file = info_close;
  type.delete_file = info_delete;
  type.set_param = info_set_param;
  return type;
}();

device_entry* screen_info_device() {
  device_entry* device = device_mount_own("screeninfo", screen_info_device_type);
  if (!device) raise_error(PsError::configurationerror);
  return device;
}

const RleScreenList& declared_rle_screens() {
  return screens;
}

LentScreenOrders::LentScreenOrders(std::span<const uint16_t> orders,
                                   std::span<const uint32_t> paper_pixels) {
  lent_orders = orders;
  lent_paper_pixels = paper_pixels;
}

LentScreenOrders::~LentScreenOrders() {
  lent_orders = {};
  lent_paper_pixels = {};
}

}  // namespace rip
