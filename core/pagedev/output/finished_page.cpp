// The lasting names of page buffers.
#include "core/pagedev/output/finished_page.h"

#include <algorithm>
#include <cctype>

#include "core/host_services.h"
#include "core/pagedev/buffers/device_file.h"
#include "framework/format.h"
#include "framework/text.h"

namespace rip {

namespace {

bool exists(device_entry* device, const std::string& name) {
  file_status_record status;
  return device->type->status_file(device, name.c_str(), &status) >= 0;
}

// From "3. Title (K)" to "Title (K)-3". The text is the job's, so it must not reach other folders.
std::string name_after_job(const PageHeader& page) {
  std::string_view name = page.job_name;
  size_t digits = std::min(name.find_first_not_of("0123456789"), name.size());
  std::string number(name.substr(0, digits));
  name.remove_prefix(digits);
  if (name.starts_with('.')) name.remove_prefix(1);
  if (name.starts_with(' ')) name.remove_prefix(1);
  constexpr size_t kLongest = 200;  // a file's name has 255 bytes
  std::string result(name.substr(0, FwStrWholeCharacters(name, kLongest)));
  std::replace_if(
      result.begin(), result.end(),
      [](char c) { return c == '/' || std::iscntrl(static_cast<unsigned char>(c)); }, '_');
  return result + "-" + number;
}

}  // namespace

bool queue_page(device_entry* device, const std::string& painted, const PageDescription& page,
                bool reverse_order) {
  if (!host_services.next_page_buffer_number) return false;
  int number;
  std::string name;
  do {
    number = host_services.next_page_buffer_number();
    name = FwFormat(FormatMode::plain, "%08X.PGB", number);
  } while (exists(device, name));
  if (replace_device_file(device, painted, name) != DeviceError::none) return false;
  if (host_services.page_buffer_complete) {
    host_services.page_buffer_complete(number, name, page, reverse_order);
  }
  return true;
}

bool redirect_page(device_entry* device, const std::string& painted, const PageDescription& page,
                   bool job_name, int32_t separation) {
  const std::string stem =
      job_name ? name_after_job(page.header)
               : FwFormat(FormatMode::plain, "%08X-%04X-%02X", page.header.job_number,
                          page.header.page_number, separation);
  // Numbers come twice as well: a job can have its pages counted from 1 again.
  std::string name = stem + ".PGB";
  for (int n = 1; exists(device, name); ++n) name = stem + "+" + std::to_string(n) + ".PGB";
  if (replace_device_file(device, painted, name) != DeviceError::none) return false;
  if (host_services.page_buffer_redirected)
    host_services.page_buffer_redirected(device->name, name, page);
  return true;
}

}  // namespace rip
