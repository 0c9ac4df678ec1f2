// The instruments that the plug-ins offer, of which one at a time is open.
#pragma once

#include <deque>
#include <string>
#include <vector>

#include "tools/calmeter/configuration.h"
#include "tools/calmeter/instrument.h"

namespace rip {

struct InstrumentRecord {
  std::string name;
  std::vector<std::string> types;
  std::vector<std::string> filters;
  PluginEntry* entry;
  alignas(16) unsigned char context[kInstrumentContextSize] = {};
};

// Each call that answers false has told the operator why.
class Instruments {
 public:
  explicit Instruments(Operator& op) : op_(op) {}
  ~Instruments() { instrument_close(); }
  Instruments(const Instruments&) = delete;
  Instruments& operator=(const Instruments&) = delete;

  // Those of every plug-in in the folder, whose libraries stay loaded.
  bool load(const std::string& folder);
  const std::deque<InstrumentRecord>& all() const { return records_; }

  // The configured one, unless that is open already.
  bool instrument_open(const Configuration& configuration);
  const InstrumentRecord& opened() const { return *open_; }
  void instrument_close();  // after the strip, if one is active

  // The set stays where it is until the strip ends.
  bool strip_begin(InstrumentStripSet& strips);
  bool patch_next(const std::string& name);
  bool patch_poll(InstrumentReading& reading);
  bool strip_end(bool last);

 private:
  bool load_instrument_plugin(const std::string& folder, const std::string& file);
  int16_t call_instrument_plugin(InstrumentSelector selector, void* parameter);
  bool succeeds(InstrumentSelector selector, void* parameter);

  Operator& op_;
  std::deque<InstrumentRecord> records_;  // a plug-in may keep the address of a context
  InstrumentRecord* open_ = nullptr;
  std::string channel_;
  bool strip_active_ = false;
  const char* error_text_ = nullptr;
};

// For programs that offer the tool's choices in windows of their own.
std::string configuration_details(const Instruments& instruments);

}  // namespace rip
