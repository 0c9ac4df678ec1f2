// Configuration files. A file is written beside its old content and takes its place in one step:
// whatever happens meanwhile, one of the two is there, whole.
#pragma once

#include <string>
#include <string_view>

#include "framework/config/config_text.h"
#include "framework/errors.h"

namespace rip {

// The folder for files that are being written, on the volume of the configuration, and the number
// by which programs that share it tell theirs apart. Without a folder it is that of the file
// itself.
constexpr unsigned kCfgRiphost = 0x1A0, kCfgRipserver = 0xA40, kCfgCalmeter = 0x9E0;
void FwCfgInit(std::string temporary_folder, unsigned program);

// How whole files are reached.
class FwCfgIo {
 public:
  static constexpr size_t kLargestFile = 64 << 20;

  virtual bool read(fwError& error, const std::string& name, std::string& text) const = 0;
  // Anew, and on the disk when it answers.
  virtual bool write(fwError& error, const std::string& name, std::string_view text) const = 0;
  virtual bool replace(fwError& error, const std::string& from, const std::string& to) const = 0;
  virtual void remove(const std::string& name) const = 0;
  // With its separator.
  virtual std::string temporary_folder(const std::string& target) const = 0;

 protected:
  ~FwCfgIo() = default;
};
// The files of the operating system.
const FwCfgIo& FwCfgFileIo();

struct FwCfgWriting {
  bool indent = true;
  bool safe = true;  // false: straight into the file, which a failure leaves half written
  FwCfgDeferred deferred = {};
};

// The text of a file, up to a size that no configuration has.
FwCfgResult FwCfgReadText(fwError& error, const std::string& name, std::string& text,
                          const FwCfgIo& io = FwCfgFileIo());
FwCfgResult FwCfgWriteText(fwError& error, const std::string& name, std::string_view text,
                           const FwCfgIo& io = FwCfgFileIo());

// A syntax error is in `cause`; the record has what the operator is told.
FwCfgResult FwCfgParseFile(fwError& error, const std::string& name, FwCfgNode& root,
                           FwCfgError& cause, const FwCfgFilter& filter = {},
                           const FwCfgIo& io = FwCfgFileIo());
FwCfgResult FwCfgWriteFile(fwError& error, const std::string& name, const FwCfgNode& root,
                           const FwCfgWriting& how = {}, const FwCfgIo& io = FwCfgFileIo());

// For a file that can't be read and is about to be replaced: it stays beside the new one as
// NAME.bad, or under the first such name that is free.
void FwCfgSetAside(const std::string& name);

// Puts a result into the record, unless that knows more already.
void FwCfgReportResult(FwCfgResult result, fwError& error, const std::string& name);

}  // namespace rip
