// The jobs that install, list, proof and delete fonts. Each is queued, and the queue is started.
#pragma once

#include <span>
#include <string>
#include <vector>

namespace rip {

std::vector<std::string> InstalledFontNames();  // sorted

void QueueFontInstallation(std::span<const std::string> native_files);
void QueueFontList();
void QueueFontProof(std::span<const std::string> fonts, bool long_format,
                    const std::string& page_setup);
void QueueFontDeletion(std::span<const std::string> fonts);

}  // namespace rip
