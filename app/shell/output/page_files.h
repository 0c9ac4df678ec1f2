// The folder of page buffers, and the files in it by their numbers.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "core/pagedev/buffers/page_buffer.h"

namespace rip {

// A path of the system that ends in a separator; empty until the interpreter has named it.
void SetPageBufferFolder(const std::string& folder);
const std::string& PageBufferFolder();
void SyncPageBufferFolder();
// Makes it if it can. False when pages can't be written there, as while its disk is not mounted.
bool PreparePageFolder(const std::string& folder);

std::string PageBufferName(uint32_t number);
std::optional<uint32_t> PageBufferNumberFromName(std::string_view name);
// Of the page that a file with its first plane belongs to.
std::optional<uint32_t> RasterPlaneFromName(std::string_view name);
// Of a page that is being painted.
bool IsUnfinishedPage(std::string_view name);

// In their order. Deletes what a run has left that belongs to no finished page.
std::vector<uint32_t> TidyPageBufferFolder();

[[nodiscard]] bool OpenPageBuffer(PageBuffer& file, uint32_t number, int32_t flags = kOpenRead);
// From a path of the system. The page is there whole, or not at all.
[[nodiscard]] bool CopyIntoPageBufferFolder(const std::string& path, uint32_t number);
uint64_t PageBufferSize(uint32_t number);
int64_t PageBufferTime(uint32_t number);  // when it was made, in seconds since 1970; 0 if unknown
// False, with the file as it was, when that can't be done. Nobody waits for the disk: what a power
// cut may undo costs no page.
bool ChangePageDescription(uint32_t number, const std::function<void(PageDescription&)>& change);
bool LockPageBuffer(uint32_t number, bool locked);

// One that can't be deleted is tried again with the next.
void DeletePageBufferFiles(uint32_t number);
void DeleteRasterSideFile(uint32_t number);

}  // namespace rip
