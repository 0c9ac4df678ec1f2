// What goes wrong in a framework call.
#include "framework/errors.h"

#include "framework/format.h"

namespace rip {
namespace {

const FwErrorKind& kind_of(platform::Error code) {
  switch (code) {
    case platform::Error::not_found:
      return fwErrorNonExistent;
    case platform::Error::exists:
      return fwErrorAlreadyExists;
    case platform::Error::access:
      return fwErrorAccessDenied;
    case platform::Error::busy:
      return fwErrorInUse;
    case platform::Error::no_space:
      return fwErrorDeviceFull;
    case platform::Error::too_many:
      return fwErrorSoftwareLimit;
    case platform::Error::no_memory:
      return fwErrorOutOfMemory;
    case platform::Error::invalid:
      return fwErrorSyntax;
    case platform::Error::other_volume:
      return fwErrorOperationDenied;
    default:
      // A disk that fails or vanished; the message names the file on it.
      return fwErrorHardware;
  }
}

}  // namespace

bool fwError::is(const FwErrorKind& ancestor) const {
  const FwErrorKind* step = kind;
  while (step && step != &ancestor) step = step->parent;
  return step != nullptr;
}

bool FwErrorSetSystem(fwError& error, platform::Error code, std::string_view file) {
  if (code == platform::Error::none) return true;
  FwErrorSet(error, kind_of(code), "File", file);
  error.code = code;
  return false;
}

std::string FwErrorPrint(const fwError& error) {
  if (!error) return "";
  const auto& texts = error.texts;
  return FwFormat(FormatMode::translate, error.kind->message, texts[0], texts[1], texts[2],
                  texts[3]);
}

}  // namespace rip
