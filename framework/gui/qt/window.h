// The windows that the toolkit makes.
#pragma once

#include <QWidget>

#include "framework/gui/toolkit.h"

namespace rip {

std::unique_ptr<FxWindowView> make_dialog_window(FxDialogRecord& dialog);
std::unique_ptr<FxChooserView> make_file_chooser(const FxSelectListDescriptor& request);

// Null for a window that is no dialog of the kit.
FxDialogRecord* dialog_of(const QWidget* window);
// The window that a new modal one belongs to, or null.
QWidget* FxOwnerWindow();

}  // namespace rip
