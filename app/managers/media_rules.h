// What happens to the current device's media around pages and jobs, and at the operator's word.
#pragma once

#include <string_view>

#include "app/managers/cassettes.h"
#include "core/pagedev/buffers/page_description.h"
#include "host/plugins/plugin.h"

namespace rip {

// Makes the page's device the current one, and gives the page that device's feed. The answer is a
// status as devices have them: not 0 when the page's cassette is not there.
int32_t PreparePageMedia(PageDescription& page);
void AccountBuiltInFeed();
void EndOfPageMedia(bool failed);
void EndOfJobMedia();
// The cassette that a page has asked for in vain has not been mounted since.
void ForgetWrongCassette();

// Without a reason it is the operator's cut.
bool CutMedia(bool with_feed, const char* reason);
bool FeedMedia(double length);
void CheckMediaLow(const Cassette& cassette);

// Fills the option of its index: 1 when it is the plug-in's, 0 one of the usual, -1 there is none.
int GetMediaMenuOption(std::string_view device, MenuOption& option);
void RunMediaMenuOption(std::string_view device, int32_t index);

}  // namespace rip
