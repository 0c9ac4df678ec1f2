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

// It has failed, and has its next try after a wait that grows.
void HoldUpPage(uint32_t number, const PageDescription& page);
// The last run has left it so: it is due.
void HoldUpPageOfLastRun(uint32_t number, const PageDescription& page);
// It has its next try with the one that it waits for. True for the first time.
bool HoldUpPageBehind(uint32_t older, uint32_t number, const PageDescription& page);
// Where one has arrived the trouble is over.
void NoteArrivedPage(uint32_t number, const PageDescription& page);

// Whether a page comes for the place of an older one: the same page of a document of that name, on
// its way to the same folder.
bool IsForSamePlace(const PageDescription& page, const PageDescription& older);
// The oldest that it has to wait for.
std::optional<uint32_t> HeldUpBefore(uint32_t number, const PageDescription& page);
bool AreAnyHeldUp();

// Each only once, until it fails again.
std::vector<uint32_t> TakeDuePages();

// ---- Printers that can't be reached. Their pages stay in the Active queue, for sheets that come
// in another order end in wrong envelopes.

void BlockWay(const std::string& way);  // for a time that grows
void FreeWay(const std::string& way);
bool IsWayBlocked(const std::string& way);
bool IsAnyWayDue();

}  // namespace rip
