// The languages that the operator can choose from: those of the file "SelLang", and any other that
// has a translation file.
#pragma once

#include <vector>

#include "framework/config/config_resources.h"

namespace rip {

struct UiLanguage {
  ConfigName code = "ENU";
  ConfigName name;
  bool selectable = false;  // not stored
};
extern const FwCfgRecordDescriptor kLanguageList;  // of a std::vector<UiLanguage>

bool LanguageListExists();
std::vector<UiLanguage> LoadLanguageList();
void SaveLanguageList(const std::vector<UiLanguage>& languages);
// That of the texts: English where the desktop's has no translation file.
std::string CurrentLanguageCode();

}  // namespace rip
