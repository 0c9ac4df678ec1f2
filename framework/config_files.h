// Configuration files. A file is written beside its old content and takes its place in one step:
// whatever happens meanwhile, one of the two is there, whole.
#pragma once

#include <string>
#include <string_view>

#include "framework/config_text.h"
#include "framework/errors.h"

namespace rip {

// The folder for files that are being written, on the volume of the configuration, and the number
// by which programs that share it tell theirs apart. Without a folder it is that of the file
// itself.
constexpr unsigned kCfgRiphost = 0x1A0, kCfgRipserver = 0xA40, kCfgCalmeter = 0x9E0;
void FwCfgInit(std::string temporary_folder, unsigned program);

// The text of a file, up to a size that no configuration has.
FwCfgResult FwCfgReadText(fwError& error, const std::string& name, std::string& text);
FwCfgResult FwCfgWriteText(fwError& error, const std::string& name, std::string_view text);

// A syntax error is in `cause`; the record has what the operator is told.
FwCfgResult FwCfgParseFile(fwError& error, const std::string& name, FwCfgNode& root,
                           FwCfgError& cause);
FwCfgResult FwCfgWriteFile(fwError& error, const std::string& name, const FwCfgNode& root);

// Puts a result into the record, unless that knows more already.
void FwCfgReportResult(FwCfgResult result, fwError& error, const std::string& name);

}  // namespace rip
