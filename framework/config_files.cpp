// Configuration files.
#include "framework/config_files.h"

#include <atomic>
#include <utility>

#include "framework/file_system.h"
#include "framework/format.h"
#include "framework/paths.h"
#include "platform/files.h"

namespace rip {
namespace {

constexpr int64_t kLargestFile = 64 << 20;

std::string temporary_folder;
unsigned program_number = kCfgRiphost;
std::atomic<unsigned> files_written;

std::string temporary_name(const std::string& target) {
  std::string folder(temporary_folder.empty() ? FwFileParent(target) : temporary_folder);
  return FwFormat(FormatMode::plain, "%sT%07X.%03X", folder, files_written++, program_number);
}

platform::Error read_file(const std::string& path, std::string& text) {
  platform::File file;
  int64_t size = 0;
  size_t got = 0;
  auto code = platform::open_file(path, platform::kRead, file);
  if (code == platform::Error::none) code = platform::file_size(file, size);
  if (size > kLargestFile) return platform::Error::invalid;
  text.resize(static_cast<size_t>(size));
  if (code == platform::Error::none) code = read_at(file, 0, text.data(), text.size(), got);
  text.resize(got);
  return code;
}

platform::Error write_file(const std::string& path, std::string_view text) {
  // One that an earlier run left behind may belong to somebody else by now.
  static_cast<void>(platform::delete_file(path));
  platform::File file;
  constexpr unsigned kFlags = platform::kWrite | platform::kCreate | platform::kExclusive;
  auto code = platform::open_file(path, kFlags, file);
  if (code == platform::Error::none) code = write_at(file, 0, text.data(), text.size());
  // On the disk before it takes the place of what is there.
  if (code == platform::Error::none) code = platform::sync_file(file);
  auto closed = file.close();
  return code == platform::Error::none ? closed : code;
}

}  // namespace

void FwCfgInit(std::string folder, unsigned program) {
  FwFileEnsureTrailingSeparator(folder);
  temporary_folder = std::move(folder);
  program_number = program;
}

FwCfgResult FwCfgReadText(fwError& error, const std::string& name, std::string& text) {
  std::string path = name;
  bool done = FwFileCheckName(error, path, kNameFile) &&
              FwErrorSetSystem(error, read_file(path, text), path);
  return done ? FwCfgResult::ok : FwCfgResult::file_failed;
}

FwCfgResult FwCfgWriteText(fwError& error, const std::string& name, std::string_view text) {
  std::string path = name;
  if (!FwFileCheckName(error, path, kNameFile)) return FwCfgResult::file_failed;
  std::string temporary = temporary_name(path);
  auto code = write_file(temporary, text);
  if (code == platform::Error::none) code = platform::replace_file(temporary, path);
  if (code != platform::Error::none) static_cast<void>(platform::delete_file(temporary));
  return FwErrorSetSystem(error, code, path) ? FwCfgResult::ok : FwCfgResult::file_failed;
}

FwCfgResult FwCfgParseFile(fwError& error, const std::string& name, FwCfgNode& root,
                           FwCfgError& cause) {
  std::string text;
  FwCfgResult result = FwCfgReadText(error, name, text);
  cause = {result, 0};
  if (result == FwCfgResult::ok) result = FwCfgParse(text, root, cause);
  FwCfgReportResult(result, error, name);
  return result;
}

FwCfgResult FwCfgWriteFile(fwError& error, const std::string& name, const FwCfgNode& root) {
  return FwCfgWriteText(error, name, FwCfgFormat(root));
}

void FwCfgReportResult(FwCfgResult result, fwError& error, const std::string& name) {
  if (result == FwCfgResult::ok || error) return;
  if (result == FwCfgResult::file_failed) {
    FwErrorSet(error, fwErrorHardware, "File", name);
  } else if (result == FwCfgResult::no_memory) {
    FwErrorSet(error, fwErrorOutOfMemory);
  } else {
    FwErrorSet(error, fwErrorOperationFailed);
  }
}

}  // namespace rip
