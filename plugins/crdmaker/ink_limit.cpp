// The limit of total ink.
#include "plugins/crdmaker/ink_limit.h"

#include <algorithm>
#include <span>

namespace rip::plugin::crdmaker {

// Gives back inks within the limit untouched, and otherwise takes the excess off in stages, each
// of which measures anew what the one before has left. Black that grows in place of gray is capped
// at 1.
Inks crd_ink_limit(Inks inks, double limit, double k_factor) {
  const auto colours = std::span(inks).first<3>();
  double& black = inks[kBlack];
  const auto excess = [&] { return inks[0] + inks[1] + inks[2] + black - limit; };
  const auto take_from_each = [&](double amount) {
    for (double& ink : colours) ink = std::max(ink - amount, 0.0);
  };
  if (excess() <= 0) return inks;

  const double gray = std::ranges::min(colours);
  if (gray * (3 - k_factor) >= excess()) {
    // Each unit replaced lowers the sum by 3 - k_factor. With 0.9, 0.8, 0.6 and 0.3, a limit of 2
    // and a factor of 1, 0.3 is replaced, which leaves 0.6, 0.5, 0.3 and 0.6.
    const double replaced = excess() / (3 - k_factor), wanted = black + k_factor * replaced;
    black = std::min(wanted, 1.0);
    // What the cap cuts off black has lowered the sum already, so each colour keeps a third of it.
    take_from_each(replaced - (wanted - black) / 3);
    return inks;
  }
  black = std::min(black + k_factor * gray, 1.0);
  const bool gray_suffices = excess() < 3 * gray;
  take_from_each(gray_suffices ? excess() / 3 : gray);
  if (gray_suffices) return inks;
  // Two colours are left, and under a low limit one of them may run out.
  if (excess() > 0) take_from_each(excess() / 2);
  if (excess() > kTiny) take_from_each(excess());
  if (excess() > kTiny) black = std::max(black - excess(), 0.0);
  return inks;
}

}  // namespace rip::plugin::crdmaker
