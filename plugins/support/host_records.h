// Records of the program that a plug-in borrows for its calls, and gives back by itself.
#pragma once

#include <string>

#include "plugins/support/services.h"

namespace rip::plugin {

class HostError {
 public:
  HostError() : record_(host::FwErrorNew()) {}
  ~HostError() {
    if (record_) host::FwErrorFree(record_);
  }
  HostError(const HostError&) = delete;
  HostError& operator=(const HostError&) = delete;
  operator fwError*() const { return record_; }

 private:
  fwError* record_;
};

class HostText {
 public:
  HostText() : record_(host::FwStrRecordNew()) {
    if (record_) host::FwStrRecordOpen(record_);
  }
  ~HostText() {
    if (record_) host::FwStrRecordFree(record_);
  }
  HostText(const HostText&) = delete;
  HostText& operator=(const HostText&) = delete;
  operator FwStrRecord*() const { return record_; }

  std::string text() const { return record_ ? host::FwStrRecordText(record_) : ""; }

 private:
  FwStrRecord* record_;
};

// A text from one of the program's templates.
template <typename... Arguments>
std::string host_format(const char* format, const Arguments&... arguments) {
  const FwTextArg list[] = {FwTextArg(arguments)..., FwTextArg(0)};
  const HostText result;
  host::FwStrPrintf(result, 0, format, list, sizeof...(arguments));
  return result.text();
}

}  // namespace rip::plugin
