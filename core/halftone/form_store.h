// The forms in memory: those of screens in use, and the last ones that were, since jobs set the
// same screens again for every page.
#pragma once

#include "core/halftone/halftone_form.h"

namespace rip {

// At start-up: there are none, whatever an earlier run has left.
void form_store_init();

// By a key with a name; null when there is none.
form_ptr form_store_find(const form_key& key);
// A finished form, or the equal one that is there already.
form_ptr halftone_form_register(form_ptr form);

// Lets go of the oldest forms that no screen has.
void form_store_trim();
// Of all of them; false when there were none.
bool form_store_purge();

}  // namespace rip
