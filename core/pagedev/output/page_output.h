// The way out of finished bands: the page output controller, mounted as "pagebuffer", told about
// the raster by parameters and given the bands through a file.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "core/devices/device.h"
#include "core/pagedev/buffers/band_compression.h"

namespace rip {

class BandConversion;
struct RunChain;

// Each raises the error that fits the controller's answer; parameters that it does not know are
// left out without one.
[[nodiscard]] bool page_output_set(std::string_view name, int32_t value);
[[nodiscard]] bool page_output_set_boolean(std::string_view name, bool value);
[[nodiscard]] bool page_output_set_real(std::string_view name, double value);
[[nodiscard]] bool page_output_set_text(std::string_view name, std::string_view value);
[[nodiscard]] bool page_output_set(const device_param& param);
// The value stays as it is when the controller has none.
[[nodiscard]] bool page_output_get(std::string_view name, int32_t& value);
[[nodiscard]] bool page_output_get_boolean(std::string_view name, bool& value);
[[nodiscard]] bool page_output_get_real(std::string_view name, double& value);

// What the controller wants done after a call that failed.
enum class OutputRequest {
  none,
  failed,              // an error has been raised
  restart_separation,  // from its first band
  copy_bands,          // read the separation back and write it again
  page_finished,       // the rest of the page is not wanted
};

// The file of one separation. A call that the controller wants repeated is repeated until it
// succeeds or the job is stopped.
class SeparationFile {
 public:
  ~SeparationFile();  // abandons what was not closed
  // `again` goes on with a separation that was written in part.
  [[nodiscard]] bool open(bool again);
  [[nodiscard]] bool write_band(int64_t band, std::span<const uint8_t> data);
  // `line` counts those of all bands before it at their full height.
  [[nodiscard]] bool write_line(int64_t line, const RunChain& runs, bool complete);
  // While it is open: how bands may be converted beforehand, and then coded, if at all.
  std::shared_ptr<const BandConversion> conversion() const;
  std::optional<BandCoding> coding() const;
  [[nodiscard]] bool write_converted(int32_t band, std::span<const uint8_t> data);
  [[nodiscard]] bool write_coded(int32_t band, const CodedBand& coded);
  [[nodiscard]] bool read_band(int32_t band, std::span<uint8_t> data);
  [[nodiscard]] bool close();
  // After a false answer.
  OutputRequest request() const { return request_; }

 private:
  template <typename Call>
  bool repeated(Call&& call, bool closing = false);
  bool ask(int32_t code, void* answer) const;
  bool write_by_control(int32_t band, int32_t code, const void* argument);
  bool retry_wanted(bool closing);

  int32_t handle_ = -1;
  std::optional<bool> lines_complete_;  // what the controller has been told
  int32_t errors_ = 0;                  // since the separation began; given to printerupset
  OutputRequest request_ = OutputRequest::none;
};

// Throws away the unfinished page buffers of the first `count` separations.
void page_output_delete_separations(int32_t count);

}  // namespace rip
