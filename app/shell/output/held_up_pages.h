// Pages that could not get to where they go, and are tried again without an operator. What comes
// for the same place later waits behind them, or an old plate would replace its correction.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/pagedev/buffers/page_description.h"

namespace rip {

void ForgetHeldUpPages();
void ForgetHeldUpPage(uint32_t number);

// It has failed, and is tried again, in turn with others for its folder.
void HoldUpPage(uint32_t number, const PageDescription& page);
// The last run has left it so.
void HoldUpPageOfLastRun(uint32_t number, const PageDescription& page);
// It has not been tried, for others wait there. True for the first time.
bool HoldUpPageBehind(uint32_t number, const PageDescription& page);
// Where one has arrived the trouble is over, and the others follow.
void NoteArrivedPage(uint32_t number, const PageDescription& page);

// Whether a page comes for the place of an older one: the same page of a document of that name, on
// its way to the same folder.
bool IsForSamePlace(const PageDescription& page, const PageDescription& older);
// The oldest that it has to wait for.
std::optional<uint32_t> HeldUpBefore(uint32_t number, const PageDescription& page);
bool AreAnyHeldUp();

// Whether a page's folder takes none for now: several have failed there, and it isn't this one's
// turn to be tried.
bool IsFolderBlocked(uint32_t number, const PageDescription& page);
// Whether nobody learns anything new when it fails once more.
bool IsTriedAgain(uint32_t number);
void FreeFolders();  // all are about to be tried
std::vector<uint32_t> TakeDuePages();

// ---- Printers that can't be reached. Their pages stay in the Active queue, for sheets that come
// in another order end in wrong envelopes.

void BlockWay(const std::string& way);  // for a time that grows
void FreeWay(const std::string& way);
bool IsWayBlocked(const std::string& way);
bool IsAnyWayDue();

}  // namespace rip
