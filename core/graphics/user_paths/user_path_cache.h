// User paths that have been painted before, as stencils: by their points without the translation,
// and by all that decides their pixels.
//
// Stencils on the page's display list stay until that page has been rendered.
#pragma once

#include "core/graphics/user_paths/user_path_form.h"

namespace rip {

void upath_cache_init();

// The stencil of the path, found or made now, which stays for the present page. Its form is null
// when the limits don't allow one. False after an error.
[[nodiscard]] bool upath_cache_form(const path_record& path, const path_painting& how,
                                    placed_form& stencil);

// Frees what no page in progress needs. True when something was freed.
bool upath_cache_purge();

struct upath_cache_status {
  int32_t bytes;
  int32_t forms;
};
upath_cache_status upath_cache_usage();

}  // namespace rip
