// Blends for the hooks. While they have a callback for vignettes, a fill or stroke is offered only
// when its run has ended: with the others as one object, or alone.
#pragma once

#include <span>

#include "core/dl/hooks/dl_hooks.h"
#include "core/dl/vignettes/vignette_traits.h"

namespace rip {

enum class ObjectClass : uint8_t;

// A shape with the graphics state that it was painted in. It must not outlive a restore.
struct dl_hook_member;

// The hooks' page has begun.
bool dl_hooks_want_vignettes();

// `stroke` is null for a fill. Null after VMerror.
[[nodiscard]] dl_hook_member* dl_hook_object_new_member(const path_record& path, uint32_t rule,
                                                        const stroke_params* stroke,
                                                        int color_type);
void dl_hook_member_free(dl_hook_member* member);

// As what it is, or as the class that its vignette has been converted to.
HookAnswer run_dl_hook_callback_single(dl_hook_member& member, std::optional<ObjectClass> as = {});

// `converted_to`: the members are still to be offered in turn.
HookAnswer run_dl_hooks_for_vignette(const vignette_traits& traits,
                                     std::span<dl_hook_member* const> members,
                                     std::optional<ObjectClass>& converted_to);

}  // namespace rip
