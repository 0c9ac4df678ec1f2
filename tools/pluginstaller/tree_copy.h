// Copies of files and whole folders, with their companions: the entries of the same name in a
// folder ".rsrc" beside them.
#pragma once

#include <functional>
#include <string>

#include "framework/errors.h"

namespace rip {

enum FwCopyFlags : unsigned {
  kCopyReplace = 0x20000,
  kCopySpare = 0x40000,  // accepted, and without effect
};

// Gets each destination: a folder before its entries, a file afterwards. False stops the copy.
using FwCopyProgress = std::function<bool(const std::string& destination)>;

// Missing folders are made. Each file takes the place of the old one in one step, so a program that
// has that open is not harmed. The first failure ends the copy.
bool FwFileCopy(fwError& error, std::string source, std::string destination,
                const FwCopyProgress& progress, unsigned flags);

}  // namespace rip
