// The list of page setups. Each has a file of its own, which is read when it is first asked about.
#pragma once

#include <list>
#include <optional>
#include <string>

#include "app/managers/page_setup.h"

namespace rip {

struct PageSetupEntry {
  std::string name;
  int32_t state = kConfigUnverified;  // a ConfigState, or what the store has said of its file
  PageSetup setup = {};               // as it was last read or saved
  bool pending = false;               // in a working copy: `setup` is edited, and not saved yet
  ConfigFileStamp file = {};          // that was read or saved last

  bool usable() const { return state == kConfigValid || state == kConfigUnverified; }
};

struct PageSetupManager {
  ConfigName resolution_units = "dpi";
  std::list<PageSetupEntry> entries;  // the first is the default; there is always one
};
extern PageSetupManager page_setup_manager;

// After the devices and the separation styles.
void LoadPageSetupManager();
bool SavePageSetupManager();
void DeleteAllPageSetups();

PageSetupEntry* FindPageSetupEntry(std::string_view name,
                                   PageSetupManager& manager = page_setup_manager);
const char* GetPageSetupAt(int index);  // null behind the last
std::string GetDefaultPageSetup();
std::string DefaultPageSetupName();  // of the one that is made when there is none
// Why nothing can have this name, or null.
const char* CheckPageSetupName(std::string_view name);
// The file for a job's set-up; an empty name stands for the default.
std::string PutPageSetupPsName(std::string_view name);

// Both answer the entry's new state, and report what is wrong. After a save that fails the file and
// the entry are as they were.
int32_t LoadPageSetup(PageSetupEntry& entry, SettingsLevel store = SettingsLevel::current);
int32_t SavePageSetup(PageSetupEntry& entry, const PageSetup& setup);
// Its file as it is, whatever it names. Nothing, and no report, for one that can't be read.
std::optional<PageSetup> PeekPageSetup(std::string_view name);
int32_t RevalidatePageSetup(PageSetupEntry& entry);  // reads it if it has not been read as it is
// With `lenient` one that has not been read yet counts as usable.
bool IsPageSetupUsable(std::string_view name, bool lenient = false);
std::vector<std::string> UsablePageSetups();
// What a new page setup starts from.
PageSetup LoadDefaultPageSetupRecord();
void DeletePageSetup(std::string_view name);
void CreateDefaultPageSetup();

// A window works on a copy. Taking it over saves what is pending and deletes what it no longer has;
// when a save fails, the copy keeps that change and can be committed again.
PageSetupManager CopyPageSetupList();
bool CommitPageSetupList(PageSetupManager& copy);

// `doing` is a template that gets the words for the store, and the name.
void ReportPageSetupState(unsigned flags, const PageSetupEntry& entry, std::string_view doing,
                          SettingsLevel store = SettingsLevel::current);

}  // namespace rip
