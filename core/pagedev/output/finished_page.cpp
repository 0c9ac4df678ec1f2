// Plates that wait for their page, and their lasting names.
#include "core/pagedev/output/finished_page.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <memory>
#include <utility>
#include <vector>

#include "core/host_services.h"
#include "core/pagedev/buffers/device_file.h"
#include "framework/format.h"
#include "framework/text.h"

namespace rip {

namespace {

// Gives painted plates a waiting name when they come in and a lasting one when their page leaves,
// and tells the host after all of them have it. `queue_page` and `redirect_page` both end in
// `add_plate`, which puts the plate into the innermost open WholePage or opens one for that plate
// alone. Open pages form a stack through the global `waiting`, so they must end in the reverse
// order of their start. Files of plates that are still in a page when it ends are deleted.
bool exists(device_entry* device, const std::string& name) {
  file_status_record status;
  return device->type->status_file(device, name.c_str(), &status) >= 0;
}

// From "3. Title (K)" to "Title (K)-3". The text is the job's, so it must not reach other folders.
std::string name_after_job(const PageHeader& page) {
  std::string_view name = page.job_name;
  // A name of digits alone makes the search answer npos, which `min` turns into the full length:
  // "2024" becomes "-2024".
  size_t digits = std::min(name.find_first_not_of("0123456789"), name.size());
  std::string number(name.substr(0, digits));
  name.remove_prefix(digits);
  if (name.starts_with('.')) name.remove_prefix(1);
  if (name.starts_with(' ')) name.remove_prefix(1);
  // That leaves 55 bytes for the dash, the number, a counter such as "+1" and the ending.
  constexpr size_t kLongest = 200;  // a file's name has 255 bytes
  std::string result(name.substr(0, FwStrWholeCharacters(name, kLongest)));
  std::replace_if(
      result.begin(), result.end(),
      [](char c) { return c == '/' || std::iscntrl(static_cast<unsigned char>(c)); }, '_');
  return result + "-" + number;
}

struct FinishedPlate {
  device_entry* device;
  std::string name;  // while it waits
  PageDescription page;
  int number = 0;  // in the queue
  bool reverse_order = false;
  // Empty for a queued plate; the other functions tell the two kinds apart by this.
  std::string stem = {};  // of a redirected one
};

struct Waiting {
  std::vector<FinishedPlate> plates = {};
  Waiting* outer = nullptr;  // a page that a procedure has interrupted
};
// The innermost open page, null when there is none.
Waiting* waiting = nullptr;

std::string queue_name(int number) {
  return FwFormat(FormatMode::plain, "%08X.PGB", number);
}

// Numbers come twice: a job can have its pages counted from 1 again.
std::string free_name(const FinishedPlate& plate) {
  std::string name = plate.stem + ".PGB";
  // Tries Title-3.PGB, then Title-3+1.PGB, Title-3+2.PGB and so on until a name is not taken.
  for (int n = 1; exists(plate.device, name); ++n) {
    name = plate.stem + "+" + std::to_string(n) + ".PGB";
  }
  return name;
}

void delete_plates(const std::vector<FinishedPlate>& plates) {
  for (const FinishedPlate& plate : plates)
    plate.device->type->delete_file(plate.device, plate.name.c_str());
}

bool give_lasting_names(std::vector<FinishedPlate>& plates) {
  for (FinishedPlate& plate : plates) {
    const std::string name = plate.stem.empty() ? queue_name(plate.number) : free_name(plate);
    if (replace_device_file(plate.device, plate.name, name) != DeviceError::none) return false;
    // Noted at once: if a later plate fails, the page still holds this one, and `delete_plates`
    // must find it under its new name.
    plate.name = name;
  }
  return true;
}

void announce(const FinishedPlate& plate) {
  const bool queued = plate.stem.empty();
  if (!queued && host_services.page_buffer_redirected) {
    host_services.page_buffer_redirected(plate.device->name, plate.name, plate.page);
  }
  if (queued && host_services.page_buffer_complete) {
    host_services.page_buffer_complete(plate.number, plate.name, plate.page, plate.reverse_order);
  }
  if (host_services.page_output_done) host_services.page_output_done(queued);
}

// What is painted next may take its old name.
bool add_plate(const std::string& painted, FinishedPlate plate) {
  // A plate without an open page gets one for the length of this call. If `leave` fails, its
  // destructor deletes the file.
  std::optional<WholePage> alone;
  if (!waiting) alone.emplace();
  std::vector<FinishedPlate>& plates = waiting->plates;
  // The first plate has its own number on both sides. Numbers 10 and 11 give 0000000A.RIP.0000000A
  // and 0000000B.RIP.0000000A, from which `waiting_plate` can tell which page they belong to.
  const int first = plates.empty() ? plate.number : plates.front().number;
  const auto place = static_cast<int>(plates.size());
  plate.name = plate.stem.empty()
                   ? FwFormat(FormatMode::plain, "%08X.RIP.%08X", plate.number, first)
                   : FwFormat(FormatMode::plain, "%08X.RIP.WAITS", place);
  // Renamed before it joins the list, so after a failure the page does not hold a plate whose file
  // it never got.
  if (replace_device_file(plate.device, painted, plate.name) != DeviceError::none) return false;
  plates.push_back(std::move(plate));
  return !alone || alone->leave();
}

}  // namespace

WholePage::WholePage() {
  waiting = new Waiting{{}, waiting};
}

WholePage::~WholePage() {
  const std::unique_ptr<Waiting> gone(waiting);
  // The outer page is current again before the files go; `gone` frees the record at the end.
  waiting = gone->outer;
  delete_plates(gone->plates);
}

bool WholePage::leave() {
  // After this the list is emptied before the first announcement, so the destructor no longer
  // deletes files that the host has been told of.
  if (!give_lasting_names(waiting->plates)) return false;
  // Whoever hears of them may poll.
  for (const FinishedPlate& plate : std::exchange(waiting->plates, {})) announce(plate);
  return true;
}

std::optional<WaitingPlate> waiting_plate(std::string_view name) {
  constexpr std::string_view kBetween = ".RIP.";
  constexpr size_t kDigits = 8;
  WaitingPlate plate = {};
  // Two times 8 digits and 5 characters between make 21. Redirected plates, such as
  // 00000000.RIP.WAITS with 18, drop out here.
  if (name.size() != 2 * kDigits + kBetween.size() ||
      name.substr(kDigits, kBetween.size()) != kBetween)
    return {};
  auto read = [&](size_t at, uint32_t& number) {
    const char* end = name.data() + at + kDigits;
    // Parsing stops at the first character that is no hex digit, and then the pointer falls short
    // of the end.
    return std::from_chars(name.data() + at, end, number, 16).ptr == end;
  };
  const bool both = read(0, plate.number) && read(kDigits + kBetween.size(), plate.first);
  return both ? std::optional(plate) : std::nullopt;
}

bool queue_page(device_entry* device, const std::string& painted, const PageDescription& page,
                bool reverse_order) {
  if (!host_services.next_page_buffer_number) return false;
  int number;
  do {
    // Asks on while a plate with that number still lies on the device, so it isn't replaced.
    number = host_services.next_page_buffer_number();
  } while (exists(device, queue_name(number)));
  return add_plate(painted, {device, {}, page, number, reverse_order});
}

bool redirect_page(device_entry* device, const std::string& painted, const PageDescription& page,
                   bool job_name, int32_t separation) {
  // Never empty, as a name after the job has at least its dash. Job 12, page 3, separation 1 gives
  // 0000000C-0003-01.
  const std::string stem =
      job_name ? name_after_job(page.header)
               : FwFormat(FormatMode::plain, "%08X-%04X-%02X", page.header.job_number,
                          page.header.page_number, separation);
  return add_plate(painted, {.device = device, .name = {}, .page = page, .stem = stem});
}

}  // namespace rip
