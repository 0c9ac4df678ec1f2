// Finding out how an image overprints: begin, convert its samples with color_chain_invoke_block,
// ask for the result, free. The record belongs to the colour space that the colour type has.
#pragma once

namespace rip {

struct dl_color_cursor;
struct gstate_record;

// Whether colours of the type can overprint at all.
bool color_type_overprints(const gstate_record& gstate, int color_type);

[[nodiscard]] bool op_record_activate(gstate_record& gstate, int color_type);
// `color` has the chain's output colorants. It gets kColorKnockout unless the samples overprint,
// and lists the colorants that all of them overprint: as kept where the image adds its ink to what
// lies below (intercepted colours), else as dropped (shadings alone; dl_color_drop_overprinted).
[[nodiscard]] bool op_record_make_color(gstate_record& gstate, int color_type,
                                        dl_color_cursor& color);
void op_record_free(gstate_record& gstate, int color_type);

}  // namespace rip
