// Which screens a plate has, and their indexes.
#include "core/pagedev/runs/run_screens.h"

#include <algorithm>
#include <array>
#include <map>
#include <set>

#include "core/devices/device_stubs.h"
#include "core/dl/display_list.h"
#include "core/halftone/screen_log.h"
#include "core/interp/errors.h"
#include "core/pagedev/runs/accelerator.h"
#include "core/pagedev/runs/screen_download.h"
#include "core/pagedev/runs/screen_info_device.h"

namespace rip {
namespace {

// The screens that have one index: one, or in runs of colours one for each channel.
struct Group {
  std::vector<RunScreen> members = {};
  uint64_t key = 0;
  int32_t wanted_index = 0;
  int32_t index = -1;
  bool screens_raster = false;  // all of its channel, for a board that wants rasters
};

// By plate. The runs of a page's earlier parts still name them.
std::map<int32_t, std::vector<Group>> page_groups;

// ---------------------------------------------------------------- what a receiver holds

constexpr size_t kReceiverScreens = 256;

struct HeldScreens {
  std::string plugin;
  int bits = 0;                                      // 0: it is to be cleared
  std::array<uint64_t, kReceiverScreens> keys = {};  // by index; 0 where it is free
};
HeldScreens held_early, held_late;

// Indexes that are given already stay. False when there are too many.
bool place_in_receiver(std::vector<Group>& groups, HeldScreens& held) {
  auto keys = held.keys;
  for (const Group& group : groups) {
    if (group.index >= 0) keys[size_t(group.index)] = group.key;
  }
  std::vector<int32_t> indexes;
  for (const Group& group : groups) {
    auto place = group.index >= 0 ? keys.begin() + group.index : std::ranges::find(keys, group.key);
    if (place == keys.end()) place = std::ranges::find(keys, 0u);
    if (place == keys.end()) return false;
    *place = group.key;
    indexes.push_back(int32_t(place - keys.begin()));
  }
  for (size_t i = 0; i < groups.size(); ++i) groups[i].index = indexes[i];
  held.keys = keys;
  return true;
}

bool number_for_receiver(std::vector<Group>& groups, device_entry* receiver) {
  const bool early = page_runs.screening == Screening::early;
  const int bits = page_runs.format.bits;
  HeldScreens& held = early ? held_early : held_late;
  // The output side leaves its mark when it has put screens of its own there.
  int32_t generation = -1;
  if (early && (!accelerator_get_param(receiver, "Generation", generation) ||
                !accelerator_set_param(receiver, integer_param("Generation", -1)))) {
    return false;
  }
  const bool known = generation == -1 && held.bits == bits && held.plugin == page_runs.accelerator;
  if (known && place_in_receiver(groups, held)) return true;
  held = {};
  if (!rle_screens_clear_device(receiver, bits)) return false;
  held = {page_runs.accelerator, bits};
  return place_in_receiver(groups, held) || raise_error(PsError::limitcheck);
}

void number_for_page_buffer(std::vector<Group>& groups) {
  std::set<int32_t> taken;
  for (const Group& group : groups) taken.insert(group.index);
  int32_t spare = kRunNoScreen;
  for (Group& group : groups) {
    if (group.index >= 0) continue;
    group.index = group.wanted_index;
    while (group.index >= kRunNoScreen || !taken.insert(group.index).second) group.index = --spare;
  }
}

// ---------------------------------------------------------------- the screens of a plate

// 0 when it is paper or full ink.
int32_t background_screen() {
  const auto& erase = static_cast<const dl_erase&>(*dl_page.bands[0].head->object);
  return erase.background()->kind == ColorKind::colorants && erase.state ? erase.state->screen : 0;
}

class PlateScreens {
 public:
  PlateScreens(const Plate& plate, std::vector<Group>& groups) : plate_(plate), groups_(groups) {
    for (size_t i = 0; i < groups.size(); ++i) {
      if (!groups[i].screens_raster) continue;
      defaults_.insert(i);
      plain_[size_t(groups[i].members[0].channel)] = i;
    }
  }

  // Both are false after an error.
  bool gather() { return gather_used() && add_plain_screens(); }
  bool gather_used() {
    for (const auto& [number, screen] : halftone_table()) {
      if (screen.on_page || number == background_screen()) add_screen(number, screen);
    }
    return report_screen_usage(usage_);
  }

  bool is_default(const Group& group) const {
    return defaults_.contains(size_t(&group - groups_.data()));
  }

  void tell(RunScreenIndexes& indexes) const {
    indexes.screens.screens.clear();
    for (const auto& [use, group] : uses_) {
      indexes.screens.screens.push_back({.screen = use.first,
                                         .colorant = use.second,
                                         .tile = {},
                                         .run_index = groups_[group].index});
    }
    indexes.plain.assign(channels(), -1);
    for (const auto& [channel, group] : plain_) indexes.plain[channel] = groups_[group].index;
    if (!defaults_.empty()) indexes.background = groups_[*defaults_.begin()].index;
  }

 private:
  size_t channels() const { return plate_.sheet ? 1 : plate_.colorants.size(); }

  size_t add_group(Group group) {
    for (const RunScreen& member : group.members) group.key = group.key * 31 + member.fingerprint;
    group.key |= 1;
    const auto found = std::ranges::find(groups_, group.key, &Group::key);
    if (found != groups_.end()) return size_t(found - groups_.begin());
    groups_.push_back(std::move(group));
    return groups_.size() - 1;
  }

  // A tinted background has the default screen. A raster names none, so it gets the first.
  bool makes_default(int32_t number, size_t channel) const {
    return page_runs.run_length ? number == background_screen() : !plain_.contains(channel);
  }

  void add_screen(int32_t number, const screen_record& screen) {
    const bool colors = page_runs.format.color_channels > 0;
    Group together = {.wanted_index = number};
    for (size_t i = 0; i < plate_.colorants.size(); ++i) {
      const int32_t colorant = plate_.colorants[i].index;
      const screen_entry* entry = colorant == kNoColorant ? nullptr : screen.find(colorant);
      if (!entry || entry->form->is_pattern() || (!entry->used && number != background_screen()))
        continue;
      if (entry->form->top_level() > 1 && reported_.insert(entry->form.get()).second) {
        usage_ += screen_usage_text(*entry);
      }
      const size_t channel = plate_.sheet ? 0 : i;
      const RunScreen member = run_screen_of(number, *entry, int32_t(channel));
      together.members.push_back(member);
      if (!colors) use(add_group({{member}, 0, member.id}), number, colorant, channel);
    }
    if (!colors || together.members.empty()) return;
    const size_t group = add_group(std::move(together));
    for (const produced_colorant& colorant : plate_.colorants)
      use(group, number, colorant.index, 0);
  }

  void use(size_t group, int32_t number, int32_t colorant, size_t channel) {
    uses_[{number, colorant}] = group;
    if (makes_default(number, channel)) {
      defaults_.insert(group);
      plain_[channel] = group;
      groups_[group].screens_raster = !page_runs.run_length;
    }
    plain_.try_emplace(channel, group);
  }

  // Where channels share a line, only its screen tells whose a run is. A board always has a
  // default.
  bool add_plain_screens() {
    const bool board = page_runs.screening != Screening::none;
    if (page_runs.format.color_channels || (!board && channels() == 1)) return true;
    const bool lacks_default = board && defaults_.empty();
    for (size_t channel = 0; channel < channels(); ++channel) {
      if (plain_.contains(channel) && !(lacks_default && channel == 0)) continue;
      const RunScreen plain = plain_run_screen(int32_t(channel));
      if (!plain.form) return false;
      defaults_.insert(plain_[channel] = add_group({{plain}}));
    }
    return true;
  }

  const Plate& plate_;
  std::vector<Group>& groups_;
  std::map<std::pair<int32_t, int32_t>, size_t> uses_;  // by screen and colorant
  std::map<size_t, size_t> plain_;                      // by channel
  std::set<size_t> defaults_;
  std::set<const halftone_form*> reported_;
  std::string usage_;
};

template <typename Send>
bool for_screens(const std::vector<Group>& groups, const PlateScreens& plate, Send&& send) {
  for (const Group& group : groups) {
    for (RunScreen screen : group.members) {
      screen.index = group.index;
      if (!send(screen, plate.is_default(group))) return false;
    }
  }
  return true;
}

// A board that has no room beside what it holds may have it for the plate's screens alone.
bool send_screens(std::vector<Group>& groups, const PlateScreens& plate, device_entry* receiver) {
  ScreenSent last = ScreenSent::done;
  auto send = [&](const RunScreen& screen, bool is_default) {
    last = rle_screen_send(receiver, screen, page_runs.format.bits, is_default);
    return last == ScreenSent::done;
  };
  if (for_screens(groups, plate, send)) return true;
  if (last == ScreenSent::no_room) {
    held_early = {};
    if (!number_for_receiver(groups, receiver)) return false;
    if (for_screens(groups, plate, send)) return true;
  }
  return last == ScreenSent::no_room && raise_error(PsError::limitcheck);
}

}  // namespace

bool rle_screens_prepare(const Plate& plate, device_entry* receiver, bool partial,
                         RunScreenIndexes& indexes) {
  const Screening screening = page_runs.screening;
  std::vector<Group>& groups = page_groups[plate.number];
  if (!dl_page_is_rendered_in_parts()) groups.clear();
  // What a board has screened already needs its screens no longer; a raster needs only one.
  if (screening == Screening::early || !page_runs.run_length) {
    std::erase_if(groups, [](const Group& group) { return !group.screens_raster; });
  }
  PlateScreens screens(plate, groups);
  if (partial && !page_runs.run_length) return screens.gather_used();
  if (!screens.gather()) return false;
  if (!receiver) number_for_page_buffer(groups);
  if (receiver && !number_for_receiver(groups, receiver)) return false;
  screens.tell(indexes);

  if (screening == Screening::early) return send_screens(groups, screens, receiver);
  // What a job has told the manager itself is no part of the page.
  if (receiver && !partial &&
      !(rle_screens_clear_device(receiver, page_runs.format.bits) &&
        send_screens(groups, screens, receiver))) {
    return false;
  }
  // A late page names its screens too, so that it can be looked at before it is screened.
  device_entry* info = screen_info_device();
  if (!info) return false;
  info->type->delete_file(info, "");
  return for_screens(groups, screens, [&](const RunScreen& screen, bool is_default) {
    return rle_screen_declare(info, screen, is_default, receiver != nullptr);
  });
}

void forget_run_screens() {
  page_groups.clear();
}

}  // namespace rip
