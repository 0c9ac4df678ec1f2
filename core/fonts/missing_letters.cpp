#include "core/fonts/missing_letters.h"

#include <algorithm>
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

bool tell_missing_letter(const gstate_text& text, const ps_object& letter) {
  constexpr std::string_view kBlank[] = {".notdef",          ".null",    "space",   "nbspace",
                                         "nonbreakingspace", "uni0020",  "uni00A0", "uni00AD",
                                         "nonmarkingreturn", "sfthyphen"};
  static std::set<std::pair<int32_t, int32_t>> told;  // by job
  const ps_object* name =
      text.font.is(PsType::dict) ? dict_lookup(text.font, sys::FontName) : nullptr;
  if (!letter.is(PsType::name) || std::ranges::count(kBlank, letter.name->text()) > 0 || !name ||
      !name->is(PsType::name) || vm->user.SilentFontFault) {
    return true;
  }
  const int32_t job = page_job_number();
  std::erase_if(told, [&](const auto& font) { return font.first != job; });
  if (!told.insert({job, text.fid}).second) return true;
  monitor_printf("%%%%[ Warning: Text lacks letters: the font %s has no %s ]%%%%\n",
                 std::string(name->name->text()).c_str(), std::string(letter.name->text()).c_str());
  const ps_object* printer = dict_lookup(systemdict, sys::dollarprinterdict);
  const ps_object* fails =
      printer ? dict_lookup(*printer, ps_name(cache_name("AbortOnMissingFonts"))) : nullptr;
  return !fails || !fails->is(PsType::boolean) || !fails->integer ||
         raise_error(PsError::invalidfont);
}

}  // namespace rip
