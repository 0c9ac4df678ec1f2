/*
 * Reports on the monitor that a font lacks a glyph which text asks for, and decides whether the
 * job may go on. Names of blanks pass in silence, as do fonts without a usable name and jobs with
 * SilentFontFault set. A set that lives between calls holds the fonts already reported, and is
 * cleared of other jobs' entries at the next report. Just the first report for a font, and just
 * for a glyph with a name, can end in an error.
 */
#include "core/fonts/missing_letters.h"

#include <algorithm>
#include <charconv>
#include <set>
#include <string>
#include <string_view>
#include <utility>

#include "core/devices/monitor_output.h"
#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/vm.h"
#include "core/pagedev/page_device.h"

namespace rip {
namespace {

// By its name, or by the code in that: nobody misses those.
bool is_blank(std::string_view name) {
  constexpr std::string_view kNames[] = {".notdef",
                                         ".null",
                                         "null",
                                         "NULL",
                                         "space",
                                         "nbspace",
                                         "tab",
                                         "HT",
                                         "controlHT",
                                         "CR",
                                         "controlCR",
                                         "LF",
                                         "controlLF",
                                         "sfthyphen",
                                         "nonmarkingreturn",
                                         "nonbreakingspace",
                                         "thinspace",
                                         "hairspace",
                                         "enspace",
                                         "emspace",
                                         "zerowidthspace",
                                         "c09",
                                         "c0a",
                                         "c0d",
                                         "c20",
                                         "ca0",
                                         "zerowidthjoiner",
                                         "zerowidthnonjoiner"};
  // Both ends of each range belong to it, so 0x20 and 0xa0 are blanks.
  constexpr std::pair<uint32_t, uint32_t> kCodes[] = {
      {0, 0x20},        {0x7f, 0xa0},     {0xad, 0xad},     {0x2000, 0x200f},
      {0x2028, 0x202f}, {0x205f, 0x206f}, {0x3000, 0x3000}, {0xfeff, 0xfeff}};
  if (std::ranges::count(kNames, name) > 0) return true;
  // Takes "uni00A0" with a prefix of 3 and "u00A0" with one of 1, each followed by four
  // hexadecimal digits. from_chars has to reach the end, so a word such as "under" is not taken
  // for a code.
  const size_t prefix = name.starts_with("uni") ? 3 : 1;
  uint32_t code = 0;
  const char* end = name.data() + name.size();
  return name.starts_with('u') && name.size() == prefix + 4 &&
         std::from_chars(name.data() + prefix, end, code, 16).ptr == end &&
         std::ranges::any_of(
             kCodes, [&](auto codes) { return code >= codes.first && code <= codes.second; });
}

}  // namespace

bool tell_missing_letter(const gstate_text& text, const ps_object& letter) {
  static std::set<std::pair<int32_t, int32_t>> told;  // by job
  const bool has_name = letter.is(PsType::name);
  // Fonts whose glyphs have names are called by FontName, those with CIDs by CIDFontName.
  const ps_object* name = text.font.is(PsType::dict)
                              ? dict_lookup(text.font, has_name ? sys::FontName : sys::CIDFontName)
                              : nullptr;
  if ((has_name && is_blank(letter.name->text())) || !name || !name->is(PsType::name) ||
      vm->user.SilentFontFault) {
    return true;
  }
  const int32_t job = page_job_number();
  // Entries of other jobs go first, so the set stays small and a font with the same number is
  // reported again in the next job.
  std::erase_if(told, [&](const auto& font) { return font.first != job; });
  // A font that was reported before lets the text go on, whatever the printer's dictionary says.
  if (!told.insert({job, text.fid}).second) return true;
  // The names are copied because the format needs terminated strings.
  monitor_printf("%%%%[ Warning: Text lacks letters: the font %s has no %s ]%%%%\n",
                 std::string(name->name->text()).c_str(),
                 has_name ? std::string(letter.name->text()).c_str() : "shape for some of them");
  if (!has_name) return true;  // it may stand for a narrow space
  const ps_object* printer = dict_lookup(systemdict, sys::dollarprinterdict);
  const ps_object* fails =
      printer ? dict_lookup(*printer, ps_name(cache_name("AbortOnMissingFonts"))) : nullptr;
  // A missing entry, or one that isn't a boolean, counts as false.
  return !fails || !fails->is(PsType::boolean) || !fails->integer ||
         raise_error(PsError::invalidfont);
}

}  // namespace rip
