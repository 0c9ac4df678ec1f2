// The shell's media saving, on the folder of the device "mediasaving". Its window shows `flats()`
// anew at each `ShellChange::flats`, and its buttons are the functions of `MediaSaving`.
#pragma once

#include "app/shell/media_saving/media_saving.h"

namespace rip {

// When the boot job has mounted the device. Unprocessed pages are taken up, unless an
// operator can be asked about them.
void MediaSavingInit();
void CloseMediaSaving();
// A redirected page is there, perhaps on the device of that folder.
void OnMediaSavingFileDone(std::string_view device, const std::string& name);
// Null before and after, and without the device.
MediaSaving* GetMediaSaving();

// Asks the operator whether pages that an earlier run has left are to be put on flats.
void OfferUnprocessedPages();

}  // namespace rip
