// Loading instrument plug-ins, and calling them.
#include "tools/calmeter/instruments.h"

#include <algorithm>
#include <utility>

#include "platform/files.h"
#include "platform/process.h"

namespace rip {
namespace {

// Finds instrument plug-ins in a folder and carries on the conversation with the one that is open.
// Loading asks each library for its list and keeps one record per instrument, with its texts
// copied and the library's entry point beside them. From opening on, calls go through
// call_instrument_plugin with that record's context, and succeeds turns a bad answer into a
// message for the operator. The order is open, then strips, each begun and ended around its
// patches, then close; strip_active_ remembers whether an end is still owed.
std::vector<std::string> texts_of(const char* const* list) {
  std::vector<std::string> texts;
  while (list && *list) texts.emplace_back(*list++);
  return texts;
}

std::string details_line(std::string_view text) {
  return FwFormat(FormatMode::plain, "    (%s)\r\n", text);
}

}  // namespace

// A bad library is no reason to stop while there are others.
bool Instruments::load_instrument_plugin(const std::string& folder, const std::string& file) {
  std::string reason;
  void* library = platform::open_library(folder + file, reason);
  if (!library) return op_.fail(Failure::none, "Error loading library %s", file);
  auto* entry = reinterpret_cast<PluginEntry*>(platform::library_symbol(library, "PLUGIN"));
  if (!entry) {
    platform::close_library(library);
    return op_.fail(Failure::none, "Error reading library %s", file);
  }
  alignas(16) unsigned char block[kInstrumentContextSize] = {};
  const InstrumentDescriptor* list = nullptr;
  using enum InstrumentSelector;
  // The pointer is cleared before each call, so what counts is the answer to describe, and not a
  // word left there by the first two.
  for (InstrumentSelector selector : {initialise, start, describe}) {
    list = nullptr;
    if (entry(static_cast<int16_t>(selector), block, &list) != 0) {
      return op_.fail(Failure::none, "%s Error: %s", file, "Unknown");
    }
  }
  // One library may offer several instruments, which share its entry point but have a context
  // each; a null list offers none.
  for (; list && list->name; ++list) {
    records_.push_back({list->name, texts_of(list->types), texts_of(list->filters), entry});
  }
  return true;
}

bool Instruments::load(const std::string& folder) {
  bool any = false;
  const platform::Error error = platform::list_folder(folder, [&](std::string_view name) {
    if (!name.ends_with(".i32")) return;
    // Called for each matching file, even after one has succeeded, and a single success is enough
    // for load.
    any |= load_instrument_plugin(folder, std::string(name)) ||
           op_.fail(Failure::none, "Error loading plugin %s", folder + std::string(name));
  });
  if (error != platform::Error::none) {
    return op_.fail(Failure::plugin_folder, "Can't find plugin folder %s", folder);
  }
  return any || op_.fail(Failure::no_plugin, "No plugins found in calmeter directory.");
}

int16_t Instruments::call_instrument_plugin(InstrumentSelector selector, void* parameter) {
  // Cleared first, so that a text found afterwards belongs to this call. The plug-in learnt the
  // address of error_text_ when it was opened.
  error_text_ = nullptr;
  return open_->entry(static_cast<int16_t>(selector), open_->context, parameter);
}

bool Instruments::succeeds(InstrumentSelector selector, void* parameter) {
  if (call_instrument_plugin(selector, parameter) == 0) return true;
  const char* text = std::exchange(error_text_, nullptr);
  return op_.fail(Failure::plugin, "%s Error: %s", open_->name, text && *text ? text : "Unknown");
}

bool Instruments::instrument_open(const Configuration& configuration) {
  if (open_ && configuration.instrument == open_->name && configuration.channel == channel_) {
    return true;
  }
  instrument_close();
  const std::string name = configuration.instrument.text();
  const auto found = std::ranges::find(records_, name, &InstrumentRecord::name);
  if (found == records_.end()) return op_.fail(Failure::library, "Library %s not found", name);
  // Set before the call, which goes through open_, and taken back on failure, so that close is not
  // sent to an instrument that never opened.
  open_ = &*found;
  channel_ = configuration.channel.text();
  InstrumentOpening opening = {open_->name.c_str(), channel_.c_str(), &error_text_};
  if (!succeeds(InstrumentSelector::open, &opening)) open_ = nullptr;
  return open_;
}

void Instruments::instrument_close() {
  if (!open_) return;
  strip_end(true);
  // An answer other than 0 is passed over here, since the instrument is given up either way.
  call_instrument_plugin(InstrumentSelector::close, nullptr);
  open_ = nullptr;
}

bool Instruments::strip_begin(InstrumentStripSet& strips) {
  return strip_active_ = succeeds(InstrumentSelector::begin_strip, &strips);
}

bool Instruments::patch_next(const std::string& name) {
  return succeeds(InstrumentSelector::next_patch, const_cast<char*>(name.c_str()));
}

bool Instruments::patch_poll(InstrumentReading& reading) {
  return succeeds(InstrumentSelector::read_patch, &reading);
}

bool Instruments::strip_end(bool last) {
  int32_t word = last;
  // Cleared before the call, so an end is sent once even if it fails; with no strip active this
  // succeeds without a call.
  return !std::exchange(strip_active_, false) || succeeds(InstrumentSelector::end_strip, &word);
}

std::string configuration_details(const Instruments& instruments) {
  std::string text = "%% Calmeter Configuration details\r\n\r\n/Com [\r\n";
  for (const char* channel : kChannels) text += details_line(channel);
  text += "]\r\n/Devices [\r\n";
  for (const InstrumentRecord& instrument : instruments.all()) {
    text += details_line(instrument.name);
    for (const std::string& type : instrument.types) text += details_line(type);
    text += "\r\n";
  }
  text += "]\r\n/Media [\r\n";
  for (const char* medium : kMedia) text += details_line(medium);
  return text + "]\r\n";
}

}  // namespace rip
