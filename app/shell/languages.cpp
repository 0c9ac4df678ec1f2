// The list of languages.
#include "app/shell/languages.h"

#include <algorithm>

#include "app/shell/settings_files.h"
#include "app/shell/start_up.h"
#include "framework/dv_files.h"
#include "framework/locale.h"
#include "framework/messages.h"
#include "platform/files.h"

namespace rip {
namespace {

// Builds the operator's choice of languages from the stored list and the files of the translation
// folder, and writes the list back when it has grown. Loading merges the two sources, then gives
// each entry its display name and finds out by a trial load whether it can be selected. The two
// descriptors tie the entries to their stored keys, for reading and saving alike.
constexpr const char* kLanguageFile = "ConfigDIR/SelLang";
constexpr ConfigKey kLanguageKeys[] = {
    RIP_KEY(UiLanguage, code, "/LanguageCode"),
    RIP_KEY(UiLanguage, name, "/LanguageName"),
};
constexpr FwCfgRecordDescriptor kLanguage = {"SelLang", kLanguageKeys};

// An unknown code is its own name. The view then points into the argument, so the caller has to
// copy it while the code still exists.
std::string_view name_of(std::string_view code) {
  constexpr std::pair<std::string_view, std::string_view> kNames[] = {
      {"ENU", "English (United States)"},
      {"ENG", "English (United Kingdom)"},
      {"INV", "Inverted Case"},
      {"DEU", "Deutsch"},
      {"FRA", "Français"},
      {"ITA", "Italiano"},
      {"ESP", "Español"},
      {"NLD", "Nederlands"},
      {"JPN", "日本語"},
      {"KOR", "한국어"},
      {"CHS", "简体中文"},
      {"CHT", "繁體中文"}};
  for (const auto& [known, name] : kNames) {
    if (known == code) return name;
  }
  return code;
}

// It becomes the name of a file.
bool is_code(std::string_view text) {
  return text.size() == 3 && std::ranges::all_of(text, [](char c) { return c >= 'A' && c <= 'Z'; });
}

// That of the current language is there already. What is wrong with a file is told when it is used.
bool can_be_loaded(const std::string& code) {
  const std::string path = PutTranslationFilePath(code);
  bool loads = false;
  warnings_during([&] {
    fwError error;
    loads = FwMessageFileLoad(error, path);
    if (loads && code != CurrentLanguageCode()) FwMessageFileUnload(error, path, true);
  });
  return loads;
}

}  // namespace

constinit const FwCfgRecordDescriptor kLanguageList = kConfigList<UiLanguage, kLanguage>;

bool LanguageListExists() {
  return !FindConfigFile(kLanguageFile).empty();
}

std::vector<UiLanguage> LoadLanguageList() {
  std::vector<UiLanguage> languages;
  const bool exists = LanguageListExists();
  if (exists && ReadConfigRecord(kLanguageFile, kLanguageList, &languages) != FwCfgResult::ok) {
    alert("Failed to read in Language Database");
    languages.clear();
  }
  // Counted before the default entry goes in: a stored list that is empty or unreadable then
  // counts as grown, and is saved with what was found.
  const size_t stored = languages.size();
  if (languages.empty()) languages.emplace_back();
  std::vector<std::string> files;
  static_cast<void>(platform::list_folder(
      PutTranslationFilePath(""), [&](std::string_view name) { files.emplace_back(name); }));
  // Stored entries keep their order, and new ones follow by code, however the folder happens to be
  // listed.
  std::ranges::sort(files);
  for (const std::string& file : files) {
    auto has_it = [&](const UiLanguage& language) { return language.code == file; };
    // "FRA" is added if the list lacks it; "FRA.bak" is no code and is passed over.
    if (is_code(file) && std::ranges::none_of(languages, has_it)) languages.push_back({file, ""});
  }
  for (UiLanguage& language : languages) {
    // The table decides, so a stored name is replaced.
    language.name = std::string(name_of(language.code));
    language.selectable = is_code(language.code) && can_be_loaded(language.code.text());
  }
  // Nothing is removed after the count, so another size means new entries.
  if (exists && languages.size() != stored) SaveLanguageList(languages);
  return languages;
}

void SaveLanguageList(const std::vector<UiLanguage>& languages) {
  SaveSettings(kLanguageFile, kLanguageList, &languages, "while saving the Language Database");
}

std::string CurrentLanguageCode() {
  return NativeFileExists(PutTranslationFilePath(FwLocaleCode())) ? FwLocaleCode() : "ENU";
}

}  // namespace rip
