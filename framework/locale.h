// The operator's language: what names translation files, orders lists and writes numbers on the
// screen. Nothing that goes into a file or a raster depends on it.
#pragma once

#include <string>
#include <string_view>

#include "framework/text.h"

namespace rip {

// Chooses the language, in this order: the environment's LANG when it is one of the codes below,
// the user's setting, the system's usual variables. Sets the code page too.
void FpLocaleInit();

// Three letters such as "ENU", "DEU" or "JPN"; "INV" is a language for tests, otherwise as "ENU".
const std::string& FwLocaleCode();
// The user's setting holds from the next start on. False when it can't be stored.
bool FpLocaleWriteSetting(const std::string& code);
std::string FpLocaleReadSetting();  // empty when there is none

// A number as the program writes it, in the operator's notation, and back.
std::string FwLocalNumber(std::string number);
bool FpStrToD(std::string_view& text, double& value);

// -1, 0 or 1 in the order of the language.
int FwStrCompare(std::string_view a, std::string_view b);
TextCode FwCharChangeCase(TextCode code, bool upper);
std::string FpStrChangeCase(std::string_view text, bool upper);

}  // namespace rip
