// The operator's language.
#include "framework/locale.h"

#include <langinfo.h>
#include <locale.h>
#include <wctype.h>

#include <algorithm>
#include <cstdlib>
#include <cwchar>

#include "framework/code_page.h"
#include "framework/control.h"
#include "platform/contents.h"
#include "platform/files.h"
#include "platform/process.h"

namespace rip {
namespace {

struct Language {
  const char* code;
  const char* name;  // as the system has it; the first with a language stands for its other places
  char decimal;
};

constexpr Language kLanguages[] = {
    {"ENU", "en_US", '.'}, {"ENG", "en_GB", '.'}, {"ENA", "en_AU", '.'}, {"ENC", "en_CA", '.'},
    {"ENZ", "en_NZ", '.'}, {"ENI", "en_IE", '.'}, {"DEU", "de_DE", ','}, {"DES", "de_CH", '.'},
    {"DEA", "de_AT", ','}, {"FRA", "fr_FR", ','}, {"FRB", "fr_BE", ','}, {"FRC", "fr_CA", ','},
    {"FRS", "fr_CH", ','}, {"ESN", "es_ES", ','}, {"ESP", "es_ES", ','}, {"ESM", "es_MX", '.'},
    {"ITA", "it_IT", ','}, {"ITS", "it_CH", '.'}, {"NLD", "nl_NL", ','}, {"NLB", "nl_BE", ','},
    {"PTG", "pt_PT", ','}, {"PTB", "pt_BR", ','}, {"SVE", "sv_SE", ','}, {"DAN", "da_DK", ','},
    {"NOR", "nb_NO", ','}, {"NON", "nn_NO", ','}, {"FIN", "fi_FI", ','}, {"ISL", "is_IS", ','},
    {"PLK", "pl_PL", ','}, {"CSY", "cs_CZ", ','}, {"SKY", "sk_SK", ','}, {"HUN", "hu_HU", ','},
    {"ROM", "ro_RO", ','}, {"BGR", "bg_BG", ','}, {"HRV", "hr_HR", ','}, {"SLV", "sl_SI", ','},
    {"ETI", "et_EE", ','}, {"LVI", "lv_LV", ','}, {"LTH", "lt_LT", ','}, {"RUS", "ru_RU", ','},
    {"UKR", "uk_UA", ','}, {"ELL", "el_GR", ','}, {"TRK", "tr_TR", ','}, {"CAT", "ca_ES", ','},
    {"EUQ", "eu_ES", ','}, {"JPN", "ja_JP", '.'}, {"KOR", "ko_KR", '.'}, {"CHS", "zh_CN", '.'},
    {"CHT", "zh_TW", '.'}, {"ZHH", "zh_HK", '.'}, {"THA", "th_TH", '.'}, {"VIT", "vi_VN", ','},
    {"IND", "id_ID", ','}, {"HEB", "he_IL", '.'}, {"ARA", "ar_SA", '.'},
};

struct Locale {
  std::string code = kLanguages[0].code;
  char decimal = kLanguages[0].decimal;
  locale_t rules = nullptr;  // of order and case

  void choose(const Language& language) {
    code = language.code;
    decimal = language.decimal;
    if (rules) freelocale(rules);
    rules = newlocale(LC_ALL_MASK, (std::string(language.name) + ".UTF-8").c_str(), nullptr);
    // Most systems have installed only their own language.
    if (!rules) rules = newlocale(LC_ALL_MASK, "C.UTF-8", nullptr);
    if (!rules) rules = newlocale(LC_ALL_MASK, "C", nullptr);
  }
};

Locale& locale() {
  static Locale instance = [] {
    Locale first;
    first.choose(kLanguages[0]);
    return first;
  }();
  return instance;
}

const Language* language_of_code(const std::string& code) {
  for (const Language& language : kLanguages) {
    if (code == language.code) return &language;
  }
  return nullptr;
}

// The language of a name such as "de_AT.UTF-8"; the first one where there is none.
const Language& language_of_name(const std::string& name) {
  for (const char* ends : {".@", "_.@"}) {
    std::string wanted = name.substr(0, name.find_first_of(ends));
    for (const Language& language : kLanguages) {
      std::string_view known = language.name;
      if (wanted == known || wanted == known.substr(0, 2)) return language;
    }
  }
  return kLanguages[0];
}

std::string variable(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}

// What the system's own programs go by.
std::string system_locale_name() {
  for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
    if (std::string value = variable(name); !value.empty()) return value;
  }
  return "";
}

// The environment's code page, which file names and terminals have.
void choose_code_page() {
  std::string name = "UTF-8";
  if (locale_t types = newlocale(LC_CTYPE_MASK, "", nullptr)) {
    name = nl_langinfo_l(CODESET, types);
    freelocale(types);
  }
  // Plain ASCII is what a program without a locale gets, not what anybody's files are written in.
  if (name == "ANSI_X3.4-1968") name = "UTF-8";
  set_code_page(name);
}

std::string settings_path() {
  std::string folder = platform::settings_folder();
  if (folder.empty() || FcControlCaption().empty()) return "";
  return folder + "/" + FcControlCaption() + "/LocaleCode";
}

std::wstring wide_text(std::string_view text) {
  std::wstring wide;
  while (true) {
    TextCharacter character = first_character(text);
    if (character.length == 0) return wide;
    wide += static_cast<wchar_t>(character.unicode);
    text.remove_prefix(character.length);
  }
}

}  // namespace

void FpLocaleInit() {
  choose_code_page();
  for (const std::string& code : {variable("LANG"), FpLocaleReadSetting()}) {
    const Language* language = language_of_code(code == "INV" ? "ENU" : code);
    if (!language) continue;
    locale().choose(*language);
    locale().code = code;
    return;
  }
  locale().choose(language_of_name(system_locale_name()));
}

const std::string& FwLocaleCode() {
  return locale().code;
}

std::string FpLocaleReadSetting() {
  std::string code;
  static_cast<void>(platform::read_contents(settings_path(), code));
  code.resize(code.find_last_not_of(" \r\n") + 1);  // an editor's
  return code;
}

bool FpLocaleWriteSetting(const std::string& code) {
  std::string path = settings_path();
  if (path.empty()) return false;
  // Either may be there already; what can't be made shows when the file is opened.
  static_cast<void>(platform::make_folder(platform::settings_folder()));
  static_cast<void>(platform::make_folder(path.substr(0, path.rfind('/'))));
  return platform::write_contents(path, code) == platform::Error::none;
}

std::string FwLocalNumber(std::string number) {
  std::replace(number.begin(), number.end(), '.', locale().decimal);
  return number;
}

bool FpStrToD(std::string_view& text, double& value) {
  // Where the mark is a comma, a point ends a number.
  std::string plain(text);
  for (char& c : plain) {
    if (c == locale().decimal) {
      c = '.';
    } else if (c == '.') {
      c = ',';
    }
  }
  std::string_view rest = plain;
  if (!FwStrToD(rest, value)) return false;
  text.remove_prefix(plain.size() - rest.size());
  return true;
}

int FwStrCompare(std::string_view a, std::string_view b) {
  int order = wcscoll_l(wide_text(a).c_str(), wide_text(b).c_str(), locale().rules);
  return (order > 0) - (order < 0);
}

TextCode FwCharChangeCase(TextCode code, bool upper) {
  if (code == 0 || (code & kInvalidCode)) return code;
  auto character = static_cast<wint_t>(first_character(text_of_character(code)).unicode);
  wint_t changed =
      upper ? towupper_l(character, locale().rules) : towlower_l(character, locale().rules);
  return changed == character ? code : code_of_unicode(static_cast<char32_t>(changed));
}

std::string FpStrChangeCase(std::string_view text, bool upper) {
  std::string changed;
  while (TextCode code = FwStrGetTextCharacter(text)) {
    changed += text_of_character(FwCharChangeCase(code, upper));
  }
  return changed;
}

}  // namespace rip
