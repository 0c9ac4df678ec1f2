// Configuration files.
#include "framework/config/config_files.h"

#include <atomic>
#include <utility>

#include "framework/file_system.h"
#include "framework/format.h"
#include "framework/paths.h"
#include "platform/contents.h"
#include "platform/files.h"

namespace rip {
namespace {

// Set by FwCfgInit and read without a lock, so that call has to come before other threads use
// configuration files. While it is empty, temporary files go into the folder of their target.
std::string shared_folder;
unsigned program_number = kCfgRiphost;
// Atomic, so that two threads writing at the same moment get different temporary names.
std::atomic<unsigned> files_written;

platform::Error read_file(const std::string& path, std::string& text) {
  return platform::read_contents(path, text, int64_t{FwCfgIo::kLargestFile});
}

// Only a file beside the target can take its place in one step.
platform::Error replace_across_volumes(const std::string& source, const std::string& target) {
  // The copy keeps the leaf name of the temporary file, which is made from a counter and the
  // program's number, so programs that share the target's folder don't meet in one name.
  const std::string beside =
      std::string(FwFileParent(target)) + std::string(FwFileLeafname(source));
  std::string text;
  auto code = read_file(source, text);
  if (code == platform::Error::none) code = platform::write_contents(beside, text);
  if (code == platform::Error::none) code = platform::replace_file(beside, target);
  // After success the source has done its duty. After a failure the copy goes instead, and the
  // source is left for the caller to remove.
  static_cast<void>(platform::delete_file(code == platform::Error::none ? source : beside));
  return code;
}

// Each method works on its own copy of a name and goes on with the path as FwFileCheckName leaves
// it. A name that fails the check never reaches the platform, and the error then comes from the
// check.
class FileIo final : public FwCfgIo {
  bool read(fwError& error, const std::string& name, std::string& text) const override {
    std::string path = name;
    return FwFileCheckName(error, path, kNameFile) &&
           FwErrorSetSystem(error, read_file(path, text), path);
  }
  bool write(fwError& error, const std::string& name, std::string_view text) const override {
    std::string path = name;
    if (!FwFileCheckName(error, path, kNameFile)) return false;
    // A missing folder is made again only if it is the shared one, and the write is tried once
    // more; any other failure is reported as it is.
    platform::Error code = platform::write_contents(path, text);
    // Somebody has tidied up.
    if (code == platform::Error::not_found && !shared_folder.empty() &&
        path.starts_with(shared_folder) &&
        platform::make_folder(shared_folder) == platform::Error::none) {
      code = platform::write_contents(path, text);
    }
    return FwErrorSetSystem(error, code, path);
  }
  bool replace(fwError& error, const std::string& from, const std::string& to) const override {
    std::string source = from, target = to;
    if (!FwFileCheckName(error, source, kNameFile) || !FwFileCheckName(error, target, kNameFile))
      return false;
    platform::Error code = platform::replace_file(source, target);
    // The shared folder may lie on another volume than the target, where a rename can't work. The
    // contents are then copied over first.
    if (code == platform::Error::other_volume) code = replace_across_volumes(source, target);
    return FwErrorSetSystem(error, code, target);
  }
  void remove(const std::string& name) const override {
    // Removing is best effort: neither a bad name nor a file that isn't there is reported.
    fwError ignored;
    std::string path = name;
    if (FwFileCheckName(ignored, path, kNameFile)) static_cast<void>(platform::delete_file(path));
  }
  std::string temporary_folder(const std::string& target) const override {
    return std::string(shared_folder.empty() ? FwFileParent(target) : shared_folder);
  }
};

}  // namespace

const FwCfgIo& FwCfgFileIo() {
  static const FileIo io;
  return io;
}

void FwCfgInit(std::string folder, unsigned program) {
  // Temporary names are formed by appending straight to the folder, so the separator has to be
  // there.
  FwFileEnsureTrailingSeparator(folder);
  shared_folder = std::move(folder);
  program_number = program;
}

FwCfgResult FwCfgReadText(fwError& error, const std::string& name, std::string& text,
                          const FwCfgIo& io) {
  return io.read(error, name, text) ? FwCfgResult::ok : FwCfgResult::file_failed;
}

FwCfgResult FwCfgWriteText(fwError& error, const std::string& name, std::string_view text,
                           const FwCfgIo& io) {
  // With the program number 0x1A0 the first file is T0000000.1A0 and the next T0000001.1A0.
  const std::string temporary =
      FwFormat(FormatMode::plain, "%sT%07X.%03X", io.temporary_folder(name), files_written++,
               program_number);
  // One that an earlier run left behind may belong to somebody else by now.
  io.remove(temporary);
  // The target is touched only after the whole text has been written, so a failed write leaves the
  // old file as it was.
  if (io.write(error, temporary, text) && io.replace(error, temporary, name))
    return FwCfgResult::ok;
  io.remove(temporary);
  error.texts[1] = name;  // the operator knows nothing of the other
  return FwCfgResult::file_failed;
}

FwCfgResult FwCfgParseFile(fwError& error, const std::string& name, FwCfgNode& root,
                           FwCfgError& cause, const FwCfgFilter& filter, const FwCfgIo& io) {
  std::string text;
  FwCfgResult result = FwCfgReadText(error, name, text, io);
  cause = {result, 0};
  if (result == FwCfgResult::ok) result = FwCfgParse(text, root, cause, filter);
  FwCfgReportResult(result, error, name);
  return result;
}

FwCfgResult FwCfgWriteFile(fwError& error, const std::string& name, const FwCfgNode& root,
                           const FwCfgWriting& how, const FwCfgIo& io) {
  const std::string text = FwCfgFormat(root, how.indent, how.deferred);
  // The whole text is formatted before a file is opened, in both ways of writing.
  if (how.safe) return FwCfgWriteText(error, name, text, io);
  return io.write(error, name, text) ? FwCfgResult::ok : FwCfgResult::file_failed;
}

void FwCfgSetAside(const std::string& name) {
  std::string kept = name + ".bad";
  // Only a name that is taken leads to another try: a.cfg.bad, then a.cfg-1.bad, a.cfg-2.bad. Any
  // other failure ends the loop and leaves the file under its own name.
  for (int number = 1; platform::rename_path(name, kept) == platform::Error::exists; ++number) {
    kept = name + "-" + std::to_string(number) + ".bad";
  }
}

void FwCfgReportResult(FwCfgResult result, fwError& error, const std::string& name) {
  // Callers may report the same result twice, as FwCfgRead does after FwCfgParseFile; the first
  // and more exact error stays.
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
