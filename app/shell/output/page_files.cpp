// The files of page buffers.
#include "app/shell/output/page_files.h"

#include <algorithm>
#include <charconv>

#include "app/shell/output/page_changes.h"
#include "app/shell/output/throughput.h"
#include "core/devices/os_device.h"
#include "core/pagedev/output/finished_page.h"
#include "core/pagedev/runs/accelerator.h"
#include "core/pagedev/runs/screen_control.h"
#include "framework/dv_files.h"
#include "framework/dv_paths.h"
#include "framework/format.h"
#include "platform/files.h"
#include "platform/output_folder.h"

namespace rip {
namespace {

using platform::Error;

// File names are put straight behind it, so it must end with a separator. `device` is opened on
// the same folder, and the two must change together.
std::string folder;
std::optional<PrivateOsDevice> device;

// The screens are noted with the path, because they are read from the page's header and can't be
// learned once the file is gone.
struct DoomedPage {
  std::string path;
  ScreenControl screens;
};
// Pages whose files couldn't be deleted yet. Each later deletion tries them again.
std::vector<DoomedPage> undeleted;

// The name must be exactly eight hexadecimal digits and the ending. Numbers have to fit a signed
// 32-bit integer: "7FFFFFFF.PGB" is taken, "80000000.PGB" is not.
std::optional<uint32_t> number_before(std::string_view ending, std::string_view name) {
  constexpr size_t kDigits = 8;
  uint32_t number = 0;
  if (name.size() != kDigits + ending.size() || !name.ends_with(ending)) return {};
  const char* end = name.data() + kDigits;
  if (std::from_chars(name.data(), end, number, 16).ptr != end || number > INT32_MAX) return {};
  return number;
}

// Without a late screening device, or if the page can't be read, the result is empty, and
// delete_page() then leaves all screens alone.
ScreenControl screens_of(const std::string& name) {
  PageBuffer file;
  const bool read = screening_device(Screening::late) && device &&
                    file.open(device->entry(), name, kOpenRead) == DeviceError::none;
  return read ? ScreenControl::of(file.page().header) : ScreenControl();
}

// The page goes first: a run that ends in between leaves none without its screens.
bool delete_page(const DoomedPage& page) {
  // Screens go with the page only if they have a name, are not kept and no queued page uses them.
  const bool needed_last = !page.screens.name.empty() && !is_screen_control_kept(page.screens) &&
                           !IsScreenControlQueued(page.screens);
  // Marked before the page is deleted and removed after it. If the page stays, the mark is taken
  // back, for its screens are still needed.
  if (needed_last) doom_screen_control(page.screens);
  // A file that is already gone counts as deleted, or its entry would stay in `undeleted` for
  // good.
  if (platform::delete_file(page.path) != Error::none && NativeFileExists(page.path)) {
    if (needed_last) static_cast<void>(confirm_screen_control(page.screens));
    return false;
  }
  if (needed_last) delete_screen_control(page.screens);
  return true;
}

// A preview has given its screens back already, and a copy shares them with its original.
ScreenControl screens_of_unfinished(const std::string& name) {
  // Raster side files fail the first test, so they are never opened in search of a header.
  const bool owns =
      IsUnfinishedPage(name) && !name.starts_with("FFFFFFFF") && !name.ends_with(".COPY");
  return owns ? screens_of(name) : ScreenControl();
}

// The last run has ended while a whole page was getting its names.
void name_waiting_plates() {
  static_cast<void>(platform::list_folder(folder, [](std::string_view name) {
    const auto plate = waiting_plate(name);
    if (!plate || !NativeFileExists(folder + PageBufferName(plate->first))) return;
    static_cast<void>(
        platform::rename_path(folder + std::string(name), folder + PageBufferName(plate->number)));
  }));
}

}  // namespace

void SetPageBufferFolder(const std::string& path) {
  // Changes still to come find their pages by number in the present folder, so they must be
  // written before it is replaced.
  FinishPageChanges();
  folder = path;
  if (PreparePageFolder(folder)) platform::note_output_folder(DvFolder(), folder);
  device.emplace(folder);
}

const std::string& PageBufferFolder() {
  return folder;
}

bool PreparePageFolder(const std::string& path) {
  // Comes before the check that creates folders, so that none are made in the place of a lost
  // volume.
  if (!platform::lost_volume(DvFolder(), path).empty()) return false;
  platform::FileInfo info;
  if (stat_path(path, info) != Error::none) {
    CreateFoldersForPath(path + "CNTL");
    if (stat_path(path, info) != Error::none) return false;
  }
  return info.is_folder && info.writable;
}

void SyncPageBufferFolder() {
  static_cast<void>(platform::sync_folder(folder));
}

std::string PageBufferName(uint32_t number) {
  return FwFormat(FormatMode::plain, "%08X.PGB", number);
}

std::optional<uint32_t> PageBufferNumberFromName(std::string_view name) {
  return number_before(".PGB", name);
}

std::optional<uint32_t> RasterPlaneFromName(std::string_view name) {
  return number_before(".RP0", name);
}

bool IsUnfinishedPage(std::string_view name) {
  constexpr size_t kDigits = 8;
  // The first character that is no upper-case hexadecimal digit must be the ninth.
  // "0000001A.RIP.COPY" fits; "0000001a.RIP" doesn't, as its small letter comes too early.
  return name.find_first_not_of("0123456789ABCDEF") == kDigits &&
         name.substr(kDigits).starts_with(".RIP");
}

std::vector<uint32_t> TidyPageBufferFolder() {
  // Must come before the listing, so that plates which get their names now are returned as pages.
  name_waiting_plates();
  std::vector<uint32_t> pages;
  std::vector<std::string> others;
  // Names are only collected here, and files are deleted when the listing is over, so the folder
  // doesn't change while it is read.
  static_cast<void>(platform::list_folder(folder, [&](std::string_view name) {
    if (auto number = PageBufferNumberFromName(name)) return pages.push_back(*number);
    others.emplace_back(name);
  }));
  // The search below needs them in order; callers get them in order too. A raster side file goes
  // if no page has its number.
  std::ranges::sort(pages);
  for (const std::string& name : others) {
    const auto page = RasterPlaneFromName(name);
    if (IsUnfinishedPage(name) || (page && !std::ranges::binary_search(pages, *page))) {
      delete_page({folder + name, screens_of_unfinished(name)});
    }
  }
  return pages;
}

bool OpenPageBuffer(PageBuffer& file, uint32_t number, int32_t flags) {
  // A change that waits for this page is written first. It has already been taken out of the list
  // when it opens the page through this same function, so the call doesn't go round for ever.
  FinishPageChange(number);
  return device && file.open(device->entry(), PageBufferName(number), flags) == DeviceError::none;
}

bool CopyIntoPageBufferFolder(const std::string& path, uint32_t number) {
  using namespace platform;
  // Copied under an unfinished name and renamed only when its data is on the disk. If the run ends
  // in between, TidyPageBufferFolder() deletes the rest, and no half page passes for a whole one.
  const std::string unfinished = folder + FwFormat(FormatMode::plain, "%08X.RIP.COPY", number);
  File from, to;
  bool done = open_file(path, kRead, from) == Error::none &&
              open_file(unfinished, kWrite | kCreate | kTruncate, to) == Error::none;
  std::vector<char> piece(1 << 20);
  // `got` starts at 1 only to enter the loop. A read of no bytes is the end of the file, and a
  // failed read or write ends the loop through `done`.
  for (size_t position = 0, got = 1; done && got > 0; position += got) {
    done = read_at(from, int64_t(position), piece.data(), piece.size(), got) == Error::none &&
           write_at(to, int64_t(position), piece.data(), got) == Error::none;
  }
  done = done && sync_file(to) == Error::none &&
         rename_path(unfinished, folder + PageBufferName(number)) == Error::none;
  if (!done) static_cast<void>(delete_file(unfinished));
  return done;
}

uint64_t PageBufferSize(uint32_t number) {
  platform::FileInfo info;
  return stat_path(folder + PageBufferName(number), info) == Error::none ? uint64_t(info.size) : 0;
}

int64_t PageBufferTime(uint32_t number) {
  platform::FileInfo info;
  if (stat_path(folder + PageBufferName(number), info) != Error::none) return 0;
  // The time of creation is preferred, since a change of the description alters only the other.
  // Nanoseconds become whole seconds, rounded down; 0 stands for a file that can't be found.
  return (info.created ? info.created : info.modified) / 1'000'000'000;
}

bool ChangePageDescription(uint32_t number, const std::function<void(PageDescription&)>& change) {
  PageBuffer file;
  if (!OpenPageBuffer(file, number, kOpenBoth)) return false;
  // The change works on a copy. If that can't be stored the file is aborted, and success is
  // reported only when the close has succeeded as well.
  PageDescription page = file.page();
  NotePageChange(number);
  change(page);
  if (file.set_page(page) == DeviceError::none) return file.close(false) == DeviceError::none;
  file.abort();
  return false;
}

bool LockPageBuffer(uint32_t number, bool locked) {
  return ChangePageDescription(number, [&](PageDescription& page) { page.header.locked = locked; });
}

void DeletePageBufferFiles(uint32_t number) {
  // A change that still waited would otherwise try to open a page that no longer exists.
  DropPageChange(number);
  const std::string name = PageBufferName(number);
  undeleted.push_back({folder + name, screens_of(name)});
  // Goes through all the entries, so files left over from earlier calls get another try along with
  // this one.
  std::erase_if(undeleted, delete_page);
  DeleteRasterSideFile(number);
}

void DeleteRasterSideFile(uint32_t number) {
  static_cast<void>(
      platform::delete_file(folder + FwFormat(FormatMode::plain, "%08X.RP0", number)));
}

}  // namespace rip
