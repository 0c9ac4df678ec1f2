// A look at what the job's file says further on.
#pragma once

#include "core/interp/syntax/document_pages.h"

namespace rip {

// As it will be on the page behind this one. The same as now when there is none, or the file can't
// be read twice.
DocumentPages pages_at_next();

}  // namespace rip
