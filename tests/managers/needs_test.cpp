// Each kind of thing is to go, and to get another name, while each kind of user needs it.
#include "app/managers/needs.h"

#include <set>

#include "app/managers/calibration_groups.h"
#include "app/managers/cassettes.h"
#include "app/managers/color_setups.h"
#include "app/managers/output_devices.h"
#include "app/managers/rendering_intents.h"
#include "app/managers/separations_manager.h"
#include "app/managers/trap_sets.h"
#include "app/shell/channels/input_channels.h"
#include "app/shell/jobs/job_requests.h"
#include "app/shell/media_saving/media_saving_start.h"
#include "app/shell/output/queue_edits.h"
#include "calibration/services.h"
#include "tests/calibration/judge.h"
#include "tests/managers/office.h"

namespace rip {
namespace {

// The color setup, the calibration set and the page setup all name this profile, and it is also
// the row that is picked in the window for uninstalling.
const std::string kPressProfile = "ISOcoated_v2_300_bas", kSpace = "DeviceCMYK";

// One user that stands in the way. Its text is looked for in the message that comes up. A text
// that ends with a question mark belongs to a question, which gets "no"; the others belong to
// plain messages, which get "ok".
struct Holder {
  User::Kind kind;
  const char* says;             // when the thing is to go
  std::function<void()> leave;  // so that it is the next that holds it
};
// The window may be a plain function that asks by itself, and then the steps are empty. Without a
// name field there is no attempt to give another name.
struct NeededThing {
  Thing::Kind kind;
  void (*window)();
  Texts way;                    // to its row, and then what deletes it
  const char* name_field;       // in the dialog that gives it another name
  std::vector<Holder> holders;  // in the order in which they are heard
};

// Makes settings that refer to each other, then tries each thing in the table against its users,
// one user at a time. Each attempt has to be refused or is answered with "no", so the thing is
// still there for the next user, and later rows find the same settings but for what a holder's
// leave has changed.
class Needs : public Office {
 protected:
  // Works on a copy and stores it through SavePageSetup, which has to find it valid. A failed
  // ASSERT ends just this helper; its caller goes on with the next statement.
  static void change_page_setup(const char* name, const std::function<void(PageSetup&)>& change) {
    PageSetupEntry& entry = *FindPageSetupEntry(name);
    ASSERT_GT(RevalidatePageSetup(entry), 0);
    PageSetup setup = entry.setup;
    change(setup);
    ASSERT_EQ(SavePageSetup(entry, setup), kConfigValid);
  }
  // Name, device and space are the same in each call, so a second call with "Linear" puts a setup
  // in place that no longer names the press profile. That is how this user lets go of it.
  static void save_color_setup(std::string_view profile) {
    ColorSetup setup = {.type = "TFCS", .name = "Match", .profile = profile};
    // The intent that make_settings adds. It stays with either profile, so the setup still holds
    // the intent after it has let go of the press profile.
    setup.picture = "Lean";
    ASSERT_TRUE(SaveColorSetups(kPressDevice, kSpace, {setup}));
  }
  // Lets go of the profile in the same way as save_color_setup: the same name and group, and
  // another profile.
  static void save_gains(std::string_view profile) {
    calset set = NewCalibrationSet(kPressDevice, kSpace);
    set.name = "Gains";
    set.profile = profile;
    ASSERT_TRUE(SaveCalibrationGroup({set}, {kPressDevice, kSpace}, true));
  }

  void install_press_profile();
  static void make_settings();
  void leave_pages();
  std::vector<NeededThing> table();
  void try_to_take_away(const NeededThing& held);
};

// Has to come before make_settings, which names this profile in three places. It waits for the
// jobs to end, so that the installation is over by then.
void Needs::install_press_profile() {
  op->run(DoInstallIccProfile);
  op->choose_files({kPress});
  follow({"/ProfileBox", "/ProfileForDevice=Printing Press", "ok"});
  finish_jobs();
}

// Ties the things together: "Match" names the profile and the intent "Lean", "Gains" names the
// profile, "Plates" names both of these, the profile and the trap set "Wide", and "Film" names the
// device and a cassette. The names have to agree with the texts in the table.
void Needs::make_settings() {
  save_color_setup(kPressProfile);
  save_gains(kPressProfile);
  std::vector<RenderingIntent> intents = ReadRenderingIntents();
  intents.push_back({.name = "Lean", .style = "Relative Colorimetric"});
  SaveRenderingIntents(intents);
  TrapSets traps = {"Seamfold"};
  TrapPrefs set = traps.new_set();
  set.name = "Wide";
  ASSERT_TRUE(traps.add(set) && SaveTrapSets(traps));
  change_page_setup("Plates", [](PageSetup& setup) {
    setup.color_setup = "Match";
    setup.color_setup_device = kPressDevice;
    setup.actual_group = kDefaultGroup;
    setup.actual_dot_gain = "Gains";
    setup.intended_group = kStandardCurvesGroup;
    // Makes the page setup a user of the profile in its own right. It is heard third, once "Match"
    // and "Gains" have gone over to "Linear".
    setup.intended_dot_gain = kPressProfile;
    setup.ucr_trap.trap_type = "Seamfold";
    setup.ucr_trap.trap_set = "Wide";
  });
  // Gives the row for calibration groups something to delete; "Proof" is then made to use it by
  // way of the default group.
  ASSERT_TRUE(SaveCalibrationGroup({NewCalibrationSet("TIFF", "DeviceGray")},
                                   {"TIFF", "DeviceGray"}, true));
  change_page_setup("Proof", [](PageSetup& setup) { setup.calibration_group = kDefaultGroup; });
  // An imagesetter's page setup, with a cassette.
  PageSetup film = FindPageSetupEntry("Proof")->setup;
  // The setup was copied from "Proof", which itself stays as it is. What belongs to a device is
  // replaced as a whole here: its values, resolution, style and cassette.
  film.device = film.plugin = "Setter";
  film.plugin_values = find_device_record("Setter")->values;
  film.resolution[0] = film.resolution[1] = 100;
  film.style = FirstSeparationStyleId("Setter");
  film.cassette = 1;
  PageSetupEntry& entry = page_setup_manager.entries.emplace_back(PageSetupEntry{"Film"});
  ASSERT_EQ(SavePageSetup(entry, film), kConfigValid);
  ASSERT_TRUE(SavePageSetupManager());
}

// One for the queue, one for a flat, and a job that waits.
void Needs::leave_pages() {
  // Media saving is off for the first page, which goes to the queue, and on for the second, which
  // goes to a flat. "Film" is saved anew before each print.
  for (const bool saves_media : {false, true}) {
    op->run([=] {
      change_page_setup("Film", [=](PageSetup& setup) { setup.media_saving = saves_media; });
    });
    print("showpage", "Film");
  }
  // No wait for jobs follows, so the request is still there when the next window opens. The
  // cassette is mounted each time, because its own row takes it out again.
  op->run([] {
    MountCassette("Setter", 1);
    QueueJob("%os%later.ps", "Film");
  });
}

// Within a row the order of the holders counts: each leave has to uncover the next text. The last
// holder can mostly stay, as nobody is to be heard after it.
std::vector<NeededThing> Needs::table() {
  auto stays = [] {};
  // Collects the names from all flats first and deletes them in one call, so the loops don't walk
  // flats that change under them.
  auto leaves_flat = [] {
    std::vector<std::string> pages;
    for (const OpenFlat& flat : GetMediaSaving()->flats()) {
      for (const FlatPage& page : flat.pages) pages.push_back(page.pgb_name.text());
    }
    GetMediaSaving()->delete_pages(pages);
  };
  // Takes away the first entry until none is left, since the numbers are those of the pages and
  // not places in the queue.
  auto leaves_queue = [] {
    while (GetActiveQueueLength() > 0) {
      RemovePages(std::array{GetQueue(kActiveQueue).entries[0].number});
    }
  };
  auto is_cancelled = [] { FlushJobRequests(true); };
  return {
      {Thing::profile,
       DoUninstallIccProfiles,
       {"uninstall", "yes"},
       nullptr,
       {{User::color_setup, "used by the color setup 'Match'", [] { save_color_setup("Linear"); }},
        {User::calibration, "used by the calibration set 'Gains'", [] { save_gains("Linear"); }},
        {User::page_setup, "used by the page setup 'Plates'", stays}}},
      {Thing::rendering_intent,
       DoRenderingIntentManager,
       {"#Lean", "delete"},
       "/RenderingIntentName",
       {{User::color_setup, "used by the color setup 'Match'", stays}}},
      {Thing::color_setup,
       DoColorSetupManager,
       {"device=Printing Press", "space=CMYK", "#Match", "delete"},
       nullptr,
       {{User::page_setup, "will be set to None): Plates ?", stays}}},
      {Thing::calibration,
       OpenCalibrationManager,
       {"device=Printing Press", "space=CMYK", "#Gains", "delete"},
       nullptr,
       {{User::page_setup, "will be set to None): Plates ?", stays}}},
      {Thing::calibration_group,
       [] {
         DeleteCalibrationGroup({"TIFF", "DeviceGray"});
       },
       {},
       nullptr,
       {{User::page_setup, "used by 1 device: Proof ?", stays}}},
      {Thing::trap_set,
       DoSeamfoldManager,
       {"#Wide", "delete"},
       "/Name",
       {{User::page_setup, "referred to in page setup \"Plates\"", stays}}},
      {Thing::style,
       DoSeparationsManager,
       {"device=TIFF", "#Gray, 8 bits", "delete"},
       nullptr,
       {{User::page_setup, "referred to in page setup \"Proof\"", stays}}},
      {Thing::cassette,
       DoCassetteManager,
       {"#Cassette 1", "delete"},
       nullptr,
       {{User::output_device, "current cassette for device \"Setter\"",
         [] { MountCassette("Setter", 0); }},
        {User::flat_page, "which waits for a flat", leaves_flat},
        {User::queued_page, "which is kept for output", leaves_queue},
        {User::page_setup, "referred to in page setup \"Film\"", is_cancelled}}},
      {Thing::page_setup,
       OpenPageSetupManager,
       {"#Film", "delete"},
       nullptr,
       {{User::job, "job \"later.ps\" is to be printed with it",
         [] {
           // The channel starts to use "Film" only here, after the job has gone, so each of the
           // two is heard alone.
           FlushJobRequests(true);
           SetChannelPageSetup(*FindInputChannel("Proof"), "Film");
         }},
        {User::channel, "used by 1 input channel: Proof ?", stays}}},
      {Thing::device,
       DoDeviceManager,
       {"plugin=setter_plugin", "#Setter", "delete"},
       "name",
       {{User::flat_page, "waits for a flat on it", leaves_flat},
        {User::queued_page, "is kept for it", leaves_queue},
        {User::job, "job \"later.ps\" is to be printed on it", is_cancelled},
        {User::page_setup, "(which will be deleted): Film ?", stays}}},
  };
}

// Also under another name it would be gone.
void Needs::try_to_take_away(const NeededThing& held) {
  // Opens the window anew for each holder, because the leave of the one before has changed what
  // the window must say.
  for (const Holder& holder : held.holders) {
    SCOPED_TRACE(holder.says);
    // For example "used by 1 device: Proof ?" is answered with "no", while "used by the color
    // setup 'Match'" just gets "ok".
    const char* no = std::string_view(holder.says).ends_with('?') ? "no" : "ok";
    op->run(held.window);
    // Profiles are in a list of their own, which a "#" step can't reach, as it looks in the list
    // named "list".
    if (held.kind == Thing::profile) select(kPressProfile, "profiles");
    follow(held.way);
    EXPECT_THAT(op->answer(no), HasSubstr(holder.says));
    if (held.name_field) {
      op->click("edit");
      // A field that is disabled allows no other name, so there is nothing to refuse and the
      // dialog is just left.
      if (op->is_enabled(held.name_field)) {
        op->type(held.name_field, "Other");
        op->click("ok");
        EXPECT_THAT(op->answer(no), HasSubstr(holder.says));
      } else {
        op->click("cancel");
      }
    }
    // Without steps no window was opened, so there is none to close. Closing may bring up a
    // question, which is answered with "yes" before the holder leaves.
    if (!held.way.empty()) op->click("cancel");
    if (op->has_alert()) op->answer("yes");
    op->run(holder.leave);
  }
}

TEST_F(Needs, WhatOneNeedsAnotherCantTakeAway) {
  server_.add_plugin("setter_plugin", "Devices/Setter");
  fs::create_directories(server_.dv / "MediaSavingDir");
  work([&] {
    install_press_profile();
    op->run(make_settings);
    // With output off the printed pages stay in the queue, where they hold the cassette and the
    // device.
    op->run([] { DisableOutput(); });
    std::set<std::pair<int, int>> tried, possible;
    for (const NeededThing& held : table()) {
      // Only these three have pages or a job among their holders, so the pages are made right
      // before each of them. By then the row before has emptied what it had to.
      if (held.kind == Thing::cassette || held.kind == Thing::page_setup ||
          held.kind == Thing::device)
        leave_pages();
      try_to_take_away(held);
      for (const Holder& holder : held.holders) tried.insert({held.kind, holder.kind});
    }
    for (const Need& need : PossibleNeeds()) possible.insert({need.thing, need.user});
    // Compares both ways: a need in the program without a holder in the table fails, and so does a
    // holder that the program doesn't list.
    EXPECT_EQ(tried, possible);
  });
}

}  // namespace
}  // namespace rip
