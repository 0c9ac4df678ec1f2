// A look at what the job's file says further on.
#pragma once

#include <functional>
#include <string_view>

#include "core/interp/syntax/document_pages.h"

namespace rip {

// Is given each comment, with the pages as they will be behind it, and answers whether to go on.
using CommentTaker =
    std::function<bool(const DocumentPages&, std::string_view keyword, std::string_view rest)>;

// To the end of the job. False when the file can't be read twice.
bool read_comments_ahead(const CommentTaker& take);

// As it will be on the page behind this one. The same as now when there is none, or the file can't
// be read twice.
DocumentPages pages_at_next();

}  // namespace rip
