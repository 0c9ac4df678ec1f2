// Who needs what.
#include "app/managers/needs.h"

#include <algorithm>
#include <cassert>
#include <map>
#include <tuple>

#include "app/managers/calibration_groups.h"
#include "app/managers/cassettes.h"
#include "app/managers/color_setups.h"
#include "app/managers/output_devices.h"
#include "app/managers/rendering_intents.h"
#include "app/managers/separations_manager.h"
#include "app/managers/trap_sets.h"
#include "app/shell/channels/input_channels.h"
#include "app/shell/jobs/config_device.h"
#include "app/shell/jobs/job_requests.h"
#include "app/shell/jobs/running_job.h"
#include "app/shell/media_saving/media_saving_start.h"
#include "app/shell/output/page_files.h"
#include "app/shell/output/throughput.h"
#include "calibration/services.h"
#include "framework/ps_path.h"
#include "framework/resource_paths.h"

namespace rip {
namespace {

using Things = std::vector<Thing>;
using Users = std::vector<User>;

// Finds out who still uses a named thing before it goes, and at the start which settings name
// things that are gone. Each row of this table pairs a kind of thing with a kind of user and says
// whether removal is refused or put to the operator. MayRemove takes the rows for its thing, has
// the users of each row's kind gathered with lists of what they need, and compares those lists
// with the thing. ReportLostSettings goes the other way: it takes the needs of the stored settings
// and looks each up in a Stock of what exists.
constexpr Need kNeeds[] = {
    {Thing::device, User::flat_page, Need::refused,
     "Can't delete or rename device %s: page \"%s\" waits for a flat on it. Output its flat "
     "first."},
    {Thing::device, User::queued_page, Need::refused,
     "Can't delete or rename device %s: page \"%s\" is kept for it. Output or remove that "
     "page first."},
    {Thing::device, User::job, Need::refused,
     "Can't delete or rename device %s: job \"%s\" is to be printed on it."},
    {Thing::device, User::page_setup, Need::asked,
     "Delete device %s even though used by %d page %(setup%|setups%) (which will be deleted):%s ?"},
    {Thing::style, User::page_setup, Need::refused,
     "Can't delete Separations Style referred to in page setup \"%s\""},
    {Thing::cassette, User::output_device, Need::refused,
     "Can't delete current cassette for device \"%s\""},
    {Thing::cassette, User::flat_page, Need::refused,
     "Can't delete cassette for page \"%s\", which waits for a flat"},
    {Thing::cassette, User::queued_page, Need::refused,
     "Can't delete cassette for page \"%s\", which is kept for output"},
    {Thing::cassette, User::page_setup, Need::refused,
     "Can't delete cassette referred to in page setup \"%s\""},
    {Thing::calibration_group, User::page_setup, Need::asked,
     "Delete calibration group %s even though used by %d %(device%|devices%):%s ?"},
    {Thing::calibration, User::page_setup, Need::asked,
     "Delete %s even though used by %d page %(setup%|setups%) (for which calibration will be set "
     "to None):%s ?"},
    {Thing::color_setup, User::page_setup, Need::asked,
     "Delete color setup %s even though used by %d page %(setup%|setups%) (for which color setup "
     "will be set to None):%s ?"},
    {Thing::trap_set, User::page_setup, Need::refused,
     "Unable to delete Trapping Preferences or change Trapping Preferences name because it is "
     "referred to in page setup \"%s\""},
    {Thing::profile, User::color_setup, Need::refused,
     "Unable to uninstall the profile '%s' because it is used by the color setup '%s'"},
    {Thing::profile, User::calibration, Need::refused,
     "Unable to uninstall the profile '%s' because it is used by the calibration set '%s'"},
    {Thing::profile, User::page_setup, Need::refused,
     "Unable to uninstall the profile '%s' because it is used by the page setup '%s'"},
    {Thing::rendering_intent, User::color_setup, Need::refused,
     "Unable to delete or rename the rendering intent '%s' because it is used by the color setup "
     "'%s'"},
    {Thing::page_setup, User::job, Need::refused,
     "Can't delete page setup %s: job \"%s\" is to be printed with it."},
    {Thing::page_setup, User::channel, Need::asked,
     "Delete page setup %s even though used by %d input %(channel%|channels%):%s ?"},
};

// Settings hold either an empty text or kNoName where nothing is chosen, so both must be ruled out
// before a name counts as a need.
bool is_named(std::string_view name) {
  return !name.empty() && name != kNoName;
}

// ---------------------------------------------------------------- what each needs

std::string folder_of_profiles(std::string_view owner, std::string_view space) {
  // The space goes first here and the owner second, the reverse of this function's own parameters.
  // The empty name leaves just the folder, which becomes the owner of a profile Thing; Stock::has
  // puts the escaped name straight behind it.
  return FormatProfilePath(space, owner, "", false);
}

// "Linear" is always there.
void need_profile(Things& needs, std::string_view name, std::string_view folder) {
  if (is_named(name) && name != "Linear") needs.emplace_back(Thing::profile, name, folder);
}

// A link may stand wherever a profile can.
void need_input(Things& needs, std::string_view name, std::string_view owner,
                const std::string& word) {
  // A plain name for "RGB" is looked for in "InterpretRGB/". One that starts with the mark loses
  // it and is looked for in "DeviceLinkRGB/", in the subfolder of its owner, since a link belongs
  // to one device. If nothing follows the mark, need_profile drops it as unnamed.
  const std::string_view mark = kDeviceLinkMark;
  const bool is_link = name.starts_with(mark);
  is_link ? need_profile(needs, name.substr(mark.size()),
                         "DeviceLink" + word + "/" + FwPsPathEscaped(owner) + "/")
          : need_profile(needs, name, "Interpret" + word + "/");
}

Things needs_of(std::string_view owner, std::string_view space, const ColorSetup& setup) {
  Things needs;
  need_profile(needs, setup.profile, folder_of_profiles(owner, space));
  need_profile(needs, setup.emulating, "Emulation/");
  need_input(needs, setup.rgb, owner, "RGB");
  need_input(needs, setup.cmyk_image, owner, "CMYK");
  need_input(needs, setup.cmyk_other, owner, "CMYK");
  for (const ConfigName& intent :
       {setup.picture, setup.logo, setup.vignette, setup.named_color, setup.other}) {
    // Those in parentheses are the profile's own.
    const bool is_own = setup.type == "TFCS" && is_named(intent) && !is_reserved_name(intent);
    // The intent gets no owner or space, so the same name in setups of different devices counts as
    // one and the same thing.
    if (is_own) needs.emplace_back(Thing::rendering_intent, intent);
  }
  return needs;
}

void need_calibration(Things& needs, std::string_view owner, std::string_view space,
                      std::string_view group, std::string_view name) {
  if (!is_named(name)) return;
  // A set of this group carries the name of a profile, so the need is for the profile and not for
  // a calibration. calibrations() leaves the group out for the same reason.
  if (group == kStandardCurvesGroup) {  // it has a set for each profile
    return need_profile(needs, name, folder_of_profiles(owner, space));
  }
  needs.emplace_back(Thing::calibration, name, owner, space, group);
}

Things needs_of(const PageDescription& page) {
  // The Things copy their texts, so the answer stays good after the page it was read from is
  // closed, as happens to each page in queued_pages().
  Things needs = {{Thing::device, page.device_name}};
  const DeviceConfig* config = GetDeviceConfig(page.device_name);
  // A page counts as a user of a cassette only if its device is known, takes cassettes, and the
  // page names one by a number above 0. Number 3 becomes the name "3", without an owner, because
  // cassettes are told apart by number alone.
  if (config && !(config->flags & kDeviceHasNoCassettes) && page.header.media_select > 0) {
    needs.emplace_back(Thing::cassette, std::to_string(page.header.media_select));
  }
  return needs;
}

// ---------------------------------------------------------------- who there is

Users output_devices() {
  Users users;
  for (const std::string& device : DeviceNames()) {
    // The mounted number is noted as it comes. It holds back only the cassette whose number,
    // written as text, is the same.
    users.push_back({User::output_device,
                     device,
                     {{Thing::cassette, std::to_string(GetMountedCassette(device))}}});
  }
  return users;
}

// Held pages that are out are only there in case the operator wants them again.
Users queued_pages() {
  Users users;
  for (const QueueIndex queue : {kOutputQueue, kActiveQueue, kHeldQueue}) {
    for (const ThroughputEntry& entry : GetQueue(queue).entries) {
      PageBuffer file;
      // A page that is out counts only while it is locked. That test comes first, so the files of
      // the others need not be opened. A page whose file won't open is passed over and holds
      // nothing back.
      if ((entry.is_out && !entry.locked) || !OpenPageBuffer(file, entry.number)) continue;
      users.push_back({User::queued_page, entry.job_name, needs_of(file.page())});
    }
  }
  return users;
}

Users flat_pages() {
  Users users;
  // With no media saving going on there are no such pages, and the list stays empty.
  if (const MediaSaving* saving = GetMediaSaving()) {
    saving->for_each_page([&](const PageDescription& page) {
      users.push_back({User::flat_page, page.header.job_name, needs_of(page)});
    });
  }
  return users;
}

// One that runs has read its page setup already, but not printed all its pages.
Users jobs(PageSetupManager& list) {
  Users users;
  auto add = [&](std::string_view name, const std::string& page_setup, bool runs) {
    User job = {User::job, std::string(name), {}};
    // Only a waiting job needs its page setup by name. Both kinds of job need the device, which is
    // found through the page setup.
    if (!runs) job.needs.emplace_back(Thing::page_setup, page_setup);
    PageSetupEntry* entry = FindPageSetupEntry(page_setup, list);
    // The device can be told only from a page setup that is in the list and can be read. Otherwise
    // the job is still listed, but without a device, and so doesn't hold one back.
    if (entry && RevalidatePageSetup(*entry) > 0) {
      job.needs.emplace_back(Thing::device, entry->setup.device);
    }
    users.push_back(std::move(job));
  };
  if (IsJobRunning()) {
    const std::string name = CurrentJobName();
    // A running job may have no name. It gets this one so that the refusal has something to show
    // between its quotes.
    add(name.empty() ? translated("Executive") : name, CurrentPageSetupName(), true);
  }
  // The running job may still be among the requests. It is skipped by its number here, or it would
  // come up a second time as a waiting job and hold its page setup back after all.
  for (const JobRequest& request : GetJobRequests()) {
    // There is always a default.
    if (request.number == CurrentJobNumber() || request.page_setup.empty()) continue;
    add(FwPsPathUnescaped(FwPsPathLeafName(request.file)), request.page_setup, false);
  }
  return users;
}

Users channels() {
  Users users;
  for (const InputChannel* channel : InputChannels()) {
    // A channel with a replacement counts twice, with the page setup it has and the one it is to
    // get, so neither can go unnoticed. The cast gives both pointers one type, as the braces
    // require; the replacement may be null.
    for (const InputChannel* one :
         {channel, static_cast<const InputChannel*>(channel->replacement.get())}) {
      if (!one || one->deleted) continue;
      users.push_back({User::channel,
                       std::string(one->name()),
                       {{Thing::page_setup, one->settings.page_setup}}});
    }
  }
  return users;
}

std::vector<std::string> profile_owners() {
  std::vector<std::string> owners = DeviceNames();
  // Colour setups and calibrations also lie under kPressDevice, which is put in front of the
  // output devices here. Without it, the profiles used there would seem free to go.
  owners.insert(owners.begin(), kPressDevice);
  return owners;
}

Users color_setups() {
  Users users;
  for (const std::string& owner : profile_owners()) {
    for (const std::string& space : ColorSetupSpaces(owner)) {
      for (const ColorSetup& setup : LoadColorSetups(owner, space)) {
        // Owner and space are handed on because the setup's own profile lies in a folder made of
        // these two.
        users.push_back({User::color_setup, setup.name.text(), needs_of(owner, space, setup)});
      }
    }
  }
  return users;
}

// Those of "(Standard Curves)" follow the profiles by themselves.
Users calibrations() {
  Users users;
  for (const std::string& owner : profile_owners()) {
    for (const std::string& space : CalibrationColorSpaces(owner)) {
      for (const std::string& group : CalibrationGroupNames(owner, space)) {
        if (group == kStandardCurvesGroup) continue;
        const auto sets = LoadCalibrationGroup({owner, space, group}, false);
        // A group that can't be loaded counts as one without sets, so its profiles are not held
        // back by it.
        for (const calset& set : sets.value_or(CalibrationGroup())) {
          users.push_back({User::calibration, set.name.text(), {}});
          // The user is put into the list first and its needs are filled in there. One without a
          // named profile stays in the list with no needs, which does no harm: it matches no
          // thing.
          need_profile(users.back().needs, set.profile, folder_of_profiles(owner, space));
        }
      }
    }
  }
  return users;
}

// Of a file that can't be read nothing is known.
Users page_setups(PageSetupManager& list) {
  Users users;
  for (PageSetupEntry& entry : list.entries) {
    // This must come before NeedsOf, which reads the setup in the entry. It is also why the list
    // can't be const.
    if (RevalidatePageSetup(entry) <= 0) continue;
    users.push_back({User::page_setup, entry.name, NeedsOf(entry.setup)});
  }
  return users;
}

Users users_of_kind(User::Kind kind, PageSetupManager& list) {
  // Only jobs and page setups depend on the list that is passed; the rest is read from where it
  // really lies. There is no default, so that a compiler can warn when a new kind of user is left
  // out.
  switch (kind) {
    case User::output_device:
      return output_devices();
    case User::queued_page:
      return queued_pages();
    case User::flat_page:
      return flat_pages();
    case User::job:
      return jobs(list);
    case User::channel:
      return channels();
    case User::color_setup:
      return color_setups();
    case User::calibration:
      return calibrations();
    case User::page_setup:
      return page_setups(list);
  }
  return {};
}

// What the table above lacks nobody would ask for.
[[maybe_unused]] bool is_possible(const User& user) {
  // Each need must have a row with the same user and the same thing. A need added to NeedsOf
  // without its row would never be looked for by MayRemove, and the thing could be removed
  // unasked. It serves an assert, hence the mark for builds where that is empty.
  return std::ranges::all_of(user.needs, [&](const Thing& thing) {
    return std::ranges::any_of(kNeeds, [&](const Need& need) {
      return need.user == user.kind && need.thing == thing.kind;
    });
  });
}

std::vector<std::string> names_of_users(const Need& need, const Thing& thing,
                                        PageSetupManager& list) {
  std::vector<std::string> names;
  for (const User& user : users_of_kind(need.user, list)) {
    assert(is_possible(user));
    // Things are equal only if kind, name, owner, space and group all are. Whoever asks must
    // therefore fill them just as NeedsOf does, for instance a style with its number as the name
    // and its device as the owner. A Thing filled otherwise finds no users and looks free.
    const bool uses = std::ranges::count(user.needs, thing) > 0;
    // Three queued pages of one job give its name once. The count that the operator reads is thus
    // one of different names.
    if (uses && !std::ranges::count(names, user.name)) names.push_back(user.name);
  }
  return names;
}

bool ask(const Need& need, const Thing& thing, const std::vector<std::string>& users) {
  std::string list;
  // The texts have their last %s right behind a colon, so the list brings its own blank: users A
  // and B become " A, B", and the question ends in ": A, B ?".
  for (const std::string& user : users) list += (list.empty() ? " " : ", ") + user;
  const auto count = int32_t(users.size());
  return confirmf(need.text, int32_t{count > 1}, thing.name, count, list);
}

bool refuse(const Need& need, const Thing& thing, const std::string& user) {
  const std::string_view text = need.text;
  // Some texts name both the thing and its user, others only the user. If the first and the last
  // "%s" are at the same place there is just one, and it must get the user; with both arguments a
  // cassette's number would land where the page setup's name belongs.
  const bool names_both = text.find("%s") != text.rfind("%s");
  beep_and_alert(names_both ? message_text(text, thing.name, user) : message_text(text, user));
  return false;
}

// ---------------------------------------------------------------- the start

// What there is, by its places. Hundreds of page setups may name what lies in one file.
class Stock {
 public:
  bool has(const Thing& thing) {
    if (thing.kind == Thing::profile) {
      // A profile is a file of its own, so it is asked for directly and needs no list. Its owner
      // is a folder that must end in a slash.
      return BootFsFileStatus(thing.owner + FwPsPathEscaped(thing.name));
    }
    const auto [names, is_new] =
        names_.try_emplace({thing.kind, thing.owner, thing.space, thing.group});
    // The names of a place are read at the first question and kept, so 300 page setups that name
    // sets of one calibration group read that group once. A group that can't be read is kept as an
    // empty list, and each name in it counts as missing.
    if (is_new) names->second = names_beside(thing);
    return std::ranges::count(names->second, thing.name) > 0;
  }

 private:
  using Names = std::vector<std::string>;

  static Names names_beside(const Thing& thing);

  // Nothing here is read anew, so a Stock should last no longer than the one check it is made for.
  std::map<std::tuple<Thing::Kind, std::string, std::string, std::string>, Names> names_;
};

Stock::Names Stock::names_beside(const Thing& thing) {
  auto names_of = [](const auto& list) {
    Names names;
    for (const auto& one : list) names.push_back(one.name.text());
    return names;
  };
  Names numbers;
  switch (thing.kind) {
    case Thing::device:
      return DeviceNames();
    case Thing::style:
      if (const SeparationsDevice* device = GetSeparationsDevice(thing.owner)) {
        // Styles and cassettes are told apart by number, and a Thing has that number as text. The
        // list must be text too for has() to compare them.
        for (const StyleSummary& one : device->styles) numbers.push_back(std::to_string(one.id));
      }
      return numbers;
    case Thing::cassette:
      for (const Cassette& one : cassette_manager.cassettes) {
        numbers.push_back(std::to_string(one.number));
      }
      return numbers;
    case Thing::calibration_group:
      return CalibrationGroupNames(thing.owner, thing.space);
    case Thing::calibration:
      return names_of(LoadCalibrationGroup({thing.owner, thing.space, thing.group}, false)
                          .value_or(CalibrationGroup()));
    case Thing::color_setup:
      return names_of(LoadColorSetups(thing.owner, thing.space));
    case Thing::trap_set:
      return names_of(LoadTrapSets(thing.owner).value_or(TrapSets()).sets);
    case Thing::rendering_intent:
      return RenderingIntentNames();
    case Thing::profile:  // each is a file
    case Thing::page_setup:
      // A page setup would always come out as missing. None of the users in ReportLostSettings
      // needs one, so the question doesn't arise.
      break;
  }
  return {};
}

// Indexed by Thing::Kind, so the order must be that of the enum: color_setup is 5 and finds "color
// setup". A kind added there needs its word at the same place here.
constexpr const char* kThingNames[] = {
    "device",      "separations style",    "cassette", "calibration group", "calibration set",
    "color setup", "trapping preferences", "profile",  "rendering intent",  "page setup"};

}  // namespace

std::span<const Need> PossibleNeeds() {
  return kNeeds;
}

std::vector<Thing> NeedsOf(const PageSetup& setup) {
  const std::string_view device = setup.device;
  // The device must stay first, because ReportLostSettings stops at a device that is gone. The
  // style's number only means something at its device, which is therefore its owner.
  Things needs = {{Thing::device, device}, {Thing::style, std::to_string(setup.style), device}};
  if (setup.cassette > 0) needs.emplace_back(Thing::cassette, std::to_string(setup.cassette));
  const UcrTrap& trap = setup.ucr_trap;
  // A trap set lies with its method, so the trap type stands as the owner, and only types that
  // have sets at all are looked at.
  if (HasTrapSets(trap.trap_type) && is_named(trap.trap_set)) {
    needs.emplace_back(Thing::trap_set, trap.trap_set, trap.trap_type);
  }
  // All else lies with the colour space of its style.
  const StyleSummary* style = FindSeparationStyle(device, setup.style);
  // Without the style there is no telling where the calibrations and the colour setup lie. Such a
  // page setup then needs only what was collected so far and holds none of the others back.
  if (!style) return needs;
  const std::string_view space = style->calibration_family;
  // The device's own calibration goes by this space, which depends on the whole setup. The tone
  // curves, both dot gains and the colour setup go by the family of the style. The two must not be
  // mixed up, or the Things would not match.
  const std::string own_space = CalibrationColorSpace(setup);
  // The group is a need of its own beside the set in it, so it counts even when no set is chosen.
  if (is_named(setup.calibration_group) && setup.calibration_group != kStandardCurvesGroup) {
    needs.emplace_back(Thing::calibration_group, setup.calibration_group, device, own_space);
  }
  need_calibration(needs, device, own_space, setup.calibration_group, setup.calibration_set);
  need_calibration(needs, kCurvesDevice, space, kDefaultGroup, setup.tone_curves);
  need_calibration(needs, kPressDevice, space, setup.intended_group, setup.intended_dot_gain);
  need_calibration(needs, kPressDevice, space, setup.actual_group, setup.actual_dot_gain);
  if (is_named(setup.color_setup)) {
    // A colour setup may be borrowed from another owner. If none is named, it is the device's own.
    const bool has_owner = is_named(setup.color_setup_device);
    needs.emplace_back(Thing::color_setup, setup.color_setup,
                       has_owner ? setup.color_setup_device : setup.device, space);
  }
  return needs;
}

bool MayRemove(const Thing& thing, PageSetupManager& list) {
  // A kind without a row would fall through the loop below and be free to go, with nobody asked.
  assert(std::ranges::count(kNeeds, thing.kind, &Need::thing) > 0);
  // The rows are taken in the order of the table, where the refusals for a device or a page setup
  // stand before the question. The operator is thus not asked about page setups when a queued page
  // forbids the removal anyway. A yes only leads on to the next row.
  for (const Need& need : kNeeds) {
    if (need.thing != thing.kind) continue;
    const std::vector<std::string> users = names_of_users(need, thing, list);
    if (users.empty()) continue;
    // The first user found is enough for a refusal. Others come up when the operator has dealt
    // with that one and tries again.
    if (need.removal == Need::refused) return refuse(need, thing, users[0]);
    if (!ask(need, thing, users)) return false;
  }
  return true;
}

bool IsNeeded(const Thing& thing) {
  // Asks and tells the operator nothing. Users that would only lead to a question count as much as
  // those that forbid, and page setups are those of the real list.
  return std::ranges::any_of(kNeeds, [&](const Need& need) {
    return need.thing == thing.kind && !names_of_users(need, thing, page_setup_manager).empty();
  });
}

void ReportLostSettings() {
  // The output devices must be loaded by now. Stock takes their names from DeviceNames(), and with
  // an empty list every page setup would seem to have lost its device.
  Stock stock;
  auto report = [&](const char* kind, const User& user) {
    for (const Thing& thing : user.needs) {
      if (stock.has(thing)) continue;
      gui_monitor_printf("%t \"%s\" has lost its %t: there is no \"%s\".\n", kind, user.name,
                         kThingNames[thing.kind], thing.name);
      // With the device gone, its styles and calibrations would be missing as well. One line says
      // it instead of one for each.
      if (thing.kind == Thing::device) break;
    }
  };
  // These are read later, with an alert for what is wrong.
  for (const PageSetupEntry& entry : page_setup_manager.entries) {
    // Only looks into the file and leaves the entry in the list as it is. A page setup that gives
    // nothing here is passed over.
    const auto setup = PeekPageSetup(entry.name);
    if (setup) report("Page setup", {User::page_setup, entry.name, NeedsOf(*setup)});
  }
  for (const User& user : color_setups()) report("Color setup", user);
  for (const User& user : calibrations()) report("Calibration set", user);
}

}  // namespace rip
