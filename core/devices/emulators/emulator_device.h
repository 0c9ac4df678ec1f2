// An emulator as a device type. `Language` has the constants kProlog, kEnd, kHandle and
// kTakesInstall, and two methods that answer false for a fault of the input: `translate`, which
// goes on until the bytes are used up or the text is full, and `finish`, for the end of the input.
// That may come where no bytes are `left_in_command`: other jobs can follow in the same file, but
// for those in the language kGoesOnIn, which belong to this one. Of a command without a count any
// number is left. What has been written up to a fault is whole tokens, and is delivered before the
// error.
#pragma once

#include <algorithm>
#include <new>
#include <type_traits>

#include "core/devices/device_stubs.h"
#include "core/devices/emulators/translation.h"
#include "core/devices/filters/external_filter.h"
#include "core/devices/monitor_output.h"
#include "core/interp/syntax/joined_jobs.h"

namespace rip {

template <typename Language>
class EmulatorDevice {
 public:
  static constexpr device_type type(int32_t number) {
    device_type type = DeviceStubs<EmulatorDevice>::type(number, 0);
    type.private_size = sizeof(EmulatorDevice);
    type.last_error = [](device_entry* device) {
      return of(device) ? of(device)->error_ : DeviceError::undefinedfilename;
    };
    type.init_device = [](device_entry* device) {
      return of(device) && new (device->private_data) EmulatorDevice ? 0 : -1;
    };
    // A mounted device has no source to read.
    type.open_file = [](device_entry* device, const char*, int32_t) {
      const bool is_filter = device->flags & kDeviceIsFilter;
      return is_filter ? Language::kHandle : of(device)->refuse(DeviceError::invalidaccess);
    };
    type.read_file = [](device_entry* device, int32_t, uint8_t* buffer, int32_t size) {
      return of(device)->read(static_cast<filter_channel*>(device), buffer, size);
    };
    type.write_file = [](device_entry* device, int32_t, const uint8_t*, int32_t) {
      return of(device)->refuse(DeviceError::invalidaccess);
    };
    type.close_file =
        type.abort_file = [](device_entry* device, int32_t) { return of(device) ? 0 : -1; };
    type.seek_file = seek;
    type.bytes_file = bytes;
    type.get_param = [](device_entry*, device_param* param) {
      const bool install = Language::kTakesInstall && param->key().starts_with("Install");
      return install ? ParamResult::accepted : ParamResult::ignored;
    };
    type.dismount_device = [](device_entry*) { return 0; };
    type.buffer_size = [](device_entry*) { return kBufferSize; };
    return type;
  }

 private:
  static_assert(std::is_trivially_destructible_v<Language>);
  static constexpr int32_t kBufferSize = 16384;
  enum class Phase { fresh, translating, ended, failed };

  static EmulatorDevice* of(device_entry* device) {
    return static_cast<EmulatorDevice*>(device->private_data);
  }

  int32_t refuse(DeviceError error) {
    error_ = error;
    return -1;
  }

  static int32_t seek(device_entry* device, int32_t, int64_t* position, Whence whence) {
    of(device)->error_ = DeviceError::none;
    if (whence != Whence::current || *position != 0) return 0;
    *position = of(device)->delivered_;
    return 1;
  }

  static int32_t bytes(device_entry* device, int32_t, int64_t* count, Bytes which) {
    if (which == Bytes::total) return of(device)->refuse(DeviceError::ioerror) + 1;
    *count = 0;
    return 1;
  }

  void end_input(filter_channel* channel, TranslatedText& text) {
    const file_record* source = underlying_file(channel->record);
    const bool whole = language_.finish(text) && source && !(source->flags & kFileIoError);
    if (whole) text.put(Language::kEnd);
    phase_ = whole ? Phase::ended : Phase::failed;
  }

  // What is left of the source's buffer stays there: PostScript runs before the next read.
  void translate_buffer(filter_channel* channel, TranslatedText& text) {
    file_record* source = underlying_file(channel->record);
    if (!source || !file_fill_if_empty(source) ||
        ends_before_job(source, Language::kGoesOnIn, language_.left_in_command()))
      return end_input(channel, text);
    const uint8_t* first = source->pointer;
    PrinterBytes input = {first, find_job_end(first + 1, first + source->count)};
    if (!language_.translate(input, text)) phase_ = Phase::failed;
    source->pointer += input.next - first;
    source->count -= static_cast<int32_t>(input.next - first);
  }

  int32_t read(filter_channel* channel, uint8_t* buffer, int32_t size) {
    if (size < 2 * int32_t{TranslatedText::kLongestStep}) return refuse(DeviceError::limitcheck);
    size_t written = 0;
    while (written == 0 && phase_ != Phase::ended) {
      if (phase_ == Phase::failed) return refuse(DeviceError::ioerror);
      TranslatedText text(reinterpret_cast<char*>(buffer), static_cast<size_t>(size));
      if (phase_ == Phase::fresh) {
        text.put(Language::kProlog);
        phase_ = Phase::translating;
      } else {
        translate_buffer(channel, text);
      }
      if (!text.complaint().empty()) monitor_write_string(text.complaint());
      written = text.size();
    }
    delivered_ += static_cast<int64_t>(written);
    return static_cast<int32_t>(written);
  }

  Language language_;
  Phase phase_ = Phase::fresh;
  DeviceError error_ = DeviceError::none;
  int64_t delivered_ = 0;
};

}  // namespace rip
