// What the operator reads: the program's texts are in US English, and a translation file gives for
// each its text in another language. A message that was made from a template is taken apart again
// for that, and its arguments put into the other language's template.
//
// A translation file is named after its language:
//   [Header]                    [Fixed Strings]       [Message Templates]
//   Locale=DEU                  US:                   US:
//   US Text=US:                 Cancel                %d pages printed
//   Local Text=DE:              DE:                   DE:
//   end                         Abbrechen             %d Seiten gedruckt
//                               US:                   US:
//                               end                   end
// Lines that begin with ';' are comments.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "framework/errors.h"

namespace rip {

// The texts of a later file go before those of an earlier one, as often as that allows. What is
// wrong with a file is said through FcControlWarn.
bool FwMessageFileLoad(fwError& error, const std::string& path);
bool FwMessageFileCheck(const std::string& path);  // whether its header is good
// Without force a file stays while one of its texts is held.
bool FwMessageFileUnload(fwError& error, const std::string& path, bool force = false);

// Adds the text as the operator reads it, each message by itself where several come at once. False
// where there is no translation: it is the text as it came then, without the markers for this
// function.
bool FwMessageTranslate(std::string_view text, std::string& out);
// The translation of a whole text, or null. It lasts for as long as it is held.
using FwHeldText = std::shared_ptr<const std::string>;
FwHeldText FwMessageLookupFixed(std::string_view text);

struct FwFont {
  std::string name;
  int size = 0;
};
// What the language is to be shown in, where a file says so.
FwFont FwMessageFont();

// Turns a message that was made from the first template into one made from the second. An argument
// that is text may have several lines, unless it is to stay within one.
bool FwStrTranslateByTemplate(std::string_view text, std::string_view us_template,
                              std::string_view local_template, std::string& out,
                              bool within_lines = false);

}  // namespace rip
