// Where the graphics library's painting goes.
#pragma once

#include <span>
#include <string_view>

#include "plugins/trapper/graphics/path.h"
#include "plugins/trapper/graphics/shape.h"

namespace rip::plugin::trapper {

struct GPS_image;

enum class ColourSpace : int32_t {
  rgb = 3,
  cmyk = 4,
  gray = 5,
  cmyk_and_extra = 6,   // only as a device's own
  cmyk_and_object = 9,  // likewise
};

// A device is told the fields of its own colour space.
struct GPS_device_color {
  uint8_t gray = 0;
  uint8_t red = 0, green = 0, blue = 0;
  uint8_t cyan = 0, magenta = 0, yellow = 0, black = 0;
  uint8_t extra = 0;
  uintptr_t object = 0;
};

// The operands of awidthshow.
struct GPS_text {
  std::string_view string;
  GPS_point extra = {};          // after every character
  GPS_point special_extra = {};  // after the special one
  int special = -1;
};

enum class DeviceAnswer {
  failed,  // the operation ends with GPSdeviceerror
  handled,
  declined,  // the library does the work
};

// A method that a device does not have does nothing.
class GPS_device : public Shared {
 public:
  virtual ~GPS_device() = default;

  // When the last graphics state lets go. Must not throw.
  virtual void close() {}

  // Around a shape, an image or a text.
  virtual void begin() {}
  virtual void end() {}
  virtual void fill_spans(int32_t /*dx*/, int32_t /*dy*/, const GPS_shape&) {}

  // Asked when `takes_fills`, `takes_strokes` or `takes_text` is set; paths are the current one.
  virtual bool fill(FillRule) { return true; }
  virtual bool stroke() { return true; }
  // Declined: the library moves the current point, and paints nothing.
  virtual DeviceAnswer show(const GPS_text&, GPS_point& /*advance*/) {
    return DeviceAnswer::declined;
  }
  virtual DeviceAnswer string_width(std::string_view, GPS_point& /*width*/) {
    return DeviceAnswer::declined;
  }

  virtual DeviceAnswer clip(FillRule) { return DeviceAnswer::declined; }
  virtual bool initclip() { return true; }
  virtual bool erase_page(int /*flag*/) { return true; }
  virtual bool after_gsave() { return true; }
  // Runs while a failure unwinds, so it must not throw.
  virtual bool after_grestore() { return true; }
  virtual bool set_color(const GPS_device_color&) { return true; }
  virtual bool set_level(double) { return true; }

  virtual DeviceAnswer image(const GPS_image&, ColourSpace) { return DeviceAnswer::declined; }
  virtual DeviceAnswer kind0_image(const GPS_image&, ColourSpace) { return DeviceAnswer::declined; }
  virtual DeviceAnswer special_image(const GPS_image&) { return DeviceAnswer::handled; }
  virtual bool begin_image_rows(const GPS_image&) { return true; }
  // One plane for gray, four for CMYK.
  virtual void image_row(int32_t /*x*/, int32_t /*y*/,
                         std::span<const std::span<const uint8_t>> /*planes*/) {}
  virtual bool end_image_rows(const GPS_image&) { return true; }

  const char* name = "nulldevice";
  ColourSpace native_space = ColourSpace::gray;
  GPS_bounds bounds = {0, 0, 612, 792};
  GPS_matrix default_matrix;
  bool takes_fills = false;
  bool takes_strokes = false;
  bool takes_text = false;
  int32_t busy = 0;   // above 0 while the library only measures: nothing is painted
  int32_t error = 0;  // the device's own reason for a failure
};

// Keeps a device busy for as long as it lives.
class GPS_device_busy {
 public:
  explicit GPS_device_busy(GPS_device& device) : device_(&device) { ++device_->busy; }
  ~GPS_device_busy() { --device_->busy; }
  GPS_device_busy(const GPS_device_busy&) = delete;

 private:
  Ref<GPS_device> device_;
};

}  // namespace rip::plugin::trapper
