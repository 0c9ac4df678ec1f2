// Roam and Preview. One set of pages is looked at at a time, in a full view and a reduced one; no
// page starts its output meanwhile.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace rip {

// Both tell the operator why they can't. The folder is a path of the system.
void RoamQueuedPages(const std::vector<uint32_t>& pages);
void StartRoam(const std::string& folder, const std::vector<std::string>& files);
// Waits for output and the roam, and returns when the operator has closed the preview, or killed
// its job.
void PreviewPage(const std::string& file);
void CloseViews();
void StopReduction();

// The first three count the reduced view too.
bool IsAnyViewOpen();
bool IsRoamViewOpen();
bool IsPreviewViewOpen();
bool IsFullPreviewShown();
bool IsReductionRunning();
bool IsPageInView(uint32_t page);
bool ViewsHoldUpOutput();  // also while a preview waits

// Pages and flats that were held up get their turn.
void LetOutputGoOn();
// Painting can't alert, so the pump does that for it.
void ReportViewErrors();

}  // namespace rip
