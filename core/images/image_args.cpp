// Reading the operands of the image operators: five or more, or one dictionary.
#include "core/images/image_args.h"

#include <cmath>
#include <utility>

#include "core/colour/tones/inverted_transfer.h"
#include "core/graphics/gstate.h"
#include "core/images/image_sources.h"
#include "core/interp/access.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/number.h"
#include "core/interp/operands.h"
#include "core/interp/parameters/system_params.h"

namespace rip {

namespace {

// Turns the operands of the image operators into one description of the image, and a second one
// for its mask if it has one. The operator, the language level and the type of the top operand
// decide between plain operands and a dictionary, whose ImageType then selects the reader. Each
// form ends up copying its data sources to the temporary stack, and nothing is popped from the
// operand stack: the description records how many operands the form used. Sizes are checked once
// the form has been read. The matrix from image to device is worked out separately, against the
// current graphics state.
bool read_matrix(const ps_object& object, ps_matrix& matrix) {
  if (object.is_array() && !readable(object)) return raise_error(PsError::invalidaccess);
  return object_to_matrix(object, matrix);
}

// Copies stand on the temporary stack, where a restore sees them when the operands have gone.
bool take_sources(const ps_object* sources, int32_t count, image_args& args) {
  // Taken before the pushes, so the copies that follow lie in one row from here.
  args.sources = temporary_stack.next;
  args.source_count = count;
  for (int32_t i = 0; i < count; ++i) {
    ps_object source = sources[i];
    if (!push_object(source, temporary_stack)) return false;
  }
  // Checked only when all copies are made, since looking at a file may run PostScript that changes
  // the originals.
  for (const ps_object& source : std::span(args.sources, size_t(count))) {
    if (!image_check_source(source)) return false;
    const ps_object& first = args.sources[0];
    // All sources must be of one type, though ordinary and packed arrays may be mixed.
    if (source.type() != first.type() && !(source.is_array() && first.is_array())) {
      return raise_error(PsError::typecheck);
    }
  }
  return true;
}

// An empty image is allowed, a negative size is not.
bool check_sizes(const image_args& args) {
  bool depth =
      args.bits == 1 || args.bits == 2 || args.bits == 4 || args.bits == 8 || args.bits == 12;
  return (args.width >= 0 && args.height >= 0 && depth) || raise_error(PsError::rangecheck);
}

// ---------------------------------------------------------------- operands

// width height bits matrix source..., with `above` operands on top of them.
bool read_operands(const ps_stack& stack, int32_t sources, int above, image_args& args) {
  // For colorimage with three separate sources this is 4 + 3 + 2 = 9.
  args.operand_count = 4 + sources + above;
  if (stack.count() < args.operand_count) return raise_error(PsError::stackunderflow);
  // Points at the deepest operand, the width; the others follow upwards from it.
  const ps_object* operands = stack_index(args.operand_count - 1, stack);
  // The third operand of imagemask is its polarity, not a depth.
  if (!operands[0].is(PsType::integer) || !operands[1].is(PsType::integer) ||
      !operands[2].is(args.is_mask() ? PsType::boolean : PsType::integer)) {
    return raise_error(PsError::typecheck);
  }
  args.width = operands[0].integer;
  // Unless a mask is interleaved with the image, the whole height is one block.
  args.height = args.rows_per_block = operands[1].integer;
  args.bits = args.is_mask() ? 1 : operands[2].integer;
  args.polarity = args.is_mask() && operands[2].integer != 0;
  if (!read_matrix(operands[3], args.matrix) || !take_sources(operands + 4, sources, args)) {
    return false;
  }
  // Needs the number of components, which colorimage has set before it calls this.
  if (!args.is_mask()) return image_args_alloc_decode(args);
  bool inverted = false;
  if (system_params.ImagemaskBug && !transfer_is_inverted(*current_gstate, inverted)) return false;
  // Flips the polarity if the transfer function is inverted. Without ImagemaskBug `inverted` stays
  // false and nothing changes.
  args.polarity = args.polarity != inverted;
  return true;
}

bool read_colorimage_operands(const ps_stack& stack, image_args& args) {
  // The fewest operands there can be: width, height, bits, matrix, one source, the flag and the
  // number of components.
  if (stack.count() < 7) return raise_error(PsError::stackunderflow);
  const ps_object &components = *stack_index(0, stack), &several = *stack_index(1, stack);
  if (!components.is(PsType::integer) || !several.is(PsType::boolean)) {
    return raise_error(PsError::typecheck);
  }
  args.components = components.integer;
  // One component keeps the gray space that image_read_arguments has set.
  if (args.components == 3) {
    args.space_kind = SpaceKind::device_rgb;
  } else if (args.components == 4) {
    args.space_kind = SpaceKind::device_cmyk;
  } else if (args.components != 1) {
    return raise_error(PsError::rangecheck);
  }
  return read_operands(stack, several.integer ? args.components : 1, 2, args);
}

// ---------------------------------------------------------------- dictionaries

bool read_decode(const ps_object& array, image_args& args) {
  // Expects a low and a high value for each component. Masks get no decode table; their pair is
  // only checked and turned into the polarity.
  if (!readable(array)) return raise_error(PsError::invalidaccess);
  if (array.length != 2 * args.components) return raise_error(PsError::typecheck);
  if (!args.is_mask() && !image_args_alloc_decode(args)) return false;
  for (size_t i = 0; i < array.length; ++i) {
    const ps_object& value = array.array[i];
    if (!value.is(PsType::integer) && !value.is(PsType::real)) {
      return raise_error(PsError::typecheck);
    }
    if (args.decode) args.decode[i] = static_cast<float>(number_value(value));
  }
  // [1 0] gives true and [0 1] false; two equal values also give true.
  args.polarity = args.is_mask() && !(number_value(array.array[0]) < number_value(array.array[1]));
  return true;
}

// One source, or one for each component taken from an array. A missing source is accepted only for
// the single form and leaves a count of 0, which fit_mask expects of an interleaved mask.
bool read_dict_sources(const ps_object* source, bool several, image_args& args) {
  if (!several) return take_sources(source, source ? 1 : 0, args);
  if (!source || !source->is_array()) return raise_error(PsError::typecheck);
  if (!readable(*source)) return raise_error(PsError::invalidaccess);
  if (source->length != args.components) return raise_error(PsError::rangecheck);
  return take_sources(source->array, args.components, args);
}

// The keys of ImageType 1, which all types have.
bool image_read_dict(const ps_object& dict, int32_t type, KeyPresence source, image_args& args) {
  // The enumerators index both `keys` and `values`, so their order must be that of the table.
  // Optional keys that are absent leave a null, hence the tests below.
  enum { kType, kWidth, kHeight, kMatrix, kSeveral, kSource, kBits, kDecode, kInterpolate };
  const DictKey keys[] = {
      {sys::ImageType, {PsType::integer}, kRequired},
      {sys::Width, {PsType::integer}, kRequired},
      {sys::Height, {PsType::integer}, kRequired},
      {sys::ImageMatrix, {PsType::array, PsType::packed_array}, kRequired},
      {sys::MultipleDataSources, {PsType::boolean}},
      {sys::DataSource, {}, source},
      {sys::BitsPerComponent, {PsType::integer}, kRequired},
      {sys::Decode, {PsType::array, PsType::packed_array}, kRequired},
      {sys::Interpolate, {PsType::boolean}},
  };
  const ps_object* values[std::size(keys)];
  if (!readable(dict)) return raise_error(PsError::invalidaccess);
  if (!dictmatch(dict, keys, values)) return false;
  // The halves of a masked image are read with type 1 and must say so themselves.
  if (values[kType]->integer != type) return raise_error(PsError::typecheck);
  args.width = values[kWidth]->integer;
  args.height = args.rows_per_block = values[kHeight]->integer;
  args.bits = values[kBits]->integer;
  args.interpolate = values[kInterpolate] && values[kInterpolate]->integer;
  bool several = values[kSeveral] && values[kSeveral]->integer;
  // The sources come last: looking at a file may run PostScript.
  return read_matrix(*values[kMatrix], args.matrix) && read_decode(*values[kDecode], args) &&
         read_dict_sources(values[kSource], several, args);
}

// Whether mask and image can come as the interleaving says, and in what blocks.
bool fit_mask(image_args& args, image_args& mask) {
  // A separate mask has a source of its own, with one bit to a sample.
  if (args.interleave == MaskInterleave::separate) return mask.bits == 1 && mask.source_count == 1;
  if (mask.source_count != 0 || args.source_count != 1) return false;
  // An interleaved mask comes inside the image's only source. From here it counts as having one, a
  // row at a time.
  mask.source_count = mask.rows_per_block = args.rows_per_block = 1;
  if (args.interleave == MaskInterleave::by_sample) {
    // Interleaved by sample, the mask must state the image's depth, but is a single bit from here
    // on: with 8 bits in both dictionaries the test passes and mask.bits becomes 1.
    return std::exchange(mask.bits, 1) == args.bits && mask.width == args.width &&
           mask.height == args.height;
  }
  image_args& taller = mask.height > args.height ? mask : args;
  // The lower of the two heights gives the number of blocks, and the taller part must divide
  // evenly among them. A mask of 300 rows over an image of 100 makes 100 blocks, each with 3 rows
  // of mask and 1 of image. A height of 0 is refused before the division.
  int32_t blocks = std::min(mask.height, args.height);
  if (mask.bits != 1 || blocks < 1 || taller.height % blocks != 0) return false;
  taller.rows_per_block = taller.height / blocks;
  return true;
}

bool read_masked_dict(const ps_object& dict, image_args& args, image_args& mask) {
  constexpr DictKey kKeys[] = {{sys::InterleaveType, {PsType::integer}, kRequired},
                               {sys::MaskDict, {PsType::dict}, kRequired},
                               {sys::DataDict, {PsType::dict}, kRequired}};
  const ps_object* values[std::size(kKeys)];
  if (!dictmatch(dict, kKeys, values)) return false;
  int32_t interleave = values[0]->integer;
  if (interleave < 1 || interleave > 3) return raise_error(PsError::rangecheck);
  // InterleaveType 1 to 3 is stored as 2 to 4; dl_hook_put_image takes the 1 off again.
  args.interleave = static_cast<MaskInterleave>(interleave + 1);
  KeyPresence own_source = args.interleave == MaskInterleave::separate ? kRequired : kOptional;
  // Copied because `values` points into the dictionary, which PostScript run for the mask's file
  // could change before the image's half is read.
  ps_object mask_dict = *values[1], data_dict = *values[2];
  // Looking at the mask's file may run PostScript.
  return push_object(data_dict, temporary_stack) &&
         image_read_dict(mask_dict, 1, own_source, mask) &&
         image_read_dict(data_dict, 1, kRequired, args) && check_sizes(mask) &&
         (fit_mask(args, mask) || raise_error(PsError::rangecheck));
}

bool read_keyed_dict(const ps_object& dict, image_args& args, image_args& mask) {
  constexpr DictKey kKey = {
      sys::MaskColor, {PsType::integer, PsType::array, PsType::packed_array}, kRequired};
  const ps_object* key;
  if (!dictmatch_key(dict, kKey, key)) return false;
  ps_object colors = *key;  // looking at a file may run PostScript
  if (!push_object(colors, temporary_stack) || !image_read_dict(dict, 4, kRequired, args) ||
      !mask_color_create(args.components, colors, args.key)) {
    return false;
  }
  // The mask has no dictionary here. It takes size and matrix from the image, with one bit for
  // each pixel.
  args.interleave = MaskInterleave::by_color;
  mask.width = args.width;
  mask.height = args.height;
  mask.bits = 1;
  mask.matrix = args.matrix;
  mask.interpolate = args.interpolate;
  return true;
}

// Runs come from the last source alone, with all their components.
bool read_coded_dict(const ps_object& dict, int32_t type, image_args& args) {
  args.kind = type == 10 ? ImageKind::line_work : ImageKind::color_runs;
  if (!image_read_dict(dict, type, kRequired, args)) return false;
  // With three sources this moves on by two. There is at least one, as the key is required, so the
  // pointer cannot move backwards.
  args.sources += args.source_count - 1;
  args.source_count = 1;
  return (args.bits == 8 && (type == 10 || args.components <= 4)) ||
         raise_error(PsError::rangecheck);
}

bool read_image_dict(const ps_object& dict, image_args& args, image_args& mask) {
  const color_chain_head& current = *current_gstate->colour.heads[kFillColor];
  // A pattern space has no colours that samples could stand for. Any other current space gives the
  // image its components, which the decode and source checks rely on.
  if (current.kind == SpaceKind::pattern) return raise_error(PsError::rangecheck);
  args.space_kind = current.kind;
  args.space = current.space;
  args.components = current.ncomps;
  const ps_object* type;
  if (!readable(dict)) return raise_error(PsError::invalidaccess);
  // The temporary stack keeps the space in a restore's sight while files are looked at, as it does
  // the sources.
  if (!push_object(args.space, temporary_stack) ||
      !dictmatch_key(dict, {sys::ImageType, {PsType::integer}, kRequired}, type)) {
    return false;
  }
  switch (type->integer) {
    case 1:
      return image_read_dict(dict, 1, kRequired, args);
    case 3:
    case 4:
      args.kind = ImageKind::masked_image;
      // Only types 3 and 4 connect the second description, so a null mask means that there is
      // none.
      args.mask = &mask;
      mask.kind = ImageKind::image_mask;
      return type->integer == 3 ? read_masked_dict(dict, args, mask)
                                : read_keyed_dict(dict, args, mask);
    case 10:
    case 11:
      return read_coded_dict(dict, type->integer, args);
    default:
      return raise_error(PsError::typecheck);
  }
}

bool read_any_form(const ps_stack& stack, int operator_name, image_args& args, image_args& mask) {
  if (operator_name == sys::colorimage) return read_colorimage_operands(stack, args);
  if (stack.count() < 1) return raise_error(PsError::stackunderflow);
  ps_object top = *stack_index(0, stack);
  // At language level 1 a dictionary does not select the dictionary form; it is read as the top
  // one of five operands, the source.
  if (vm->language_level < 2 || !top.is(PsType::dict)) return read_operands(stack, 1, 0, args);
  args.operand_count = 1;
  // imagemask accepts type 1 only, and takes no colour space from the graphics state.
  return args.is_mask() ? image_read_dict(top, 1, kRequired, args)
                        : read_image_dict(top, args, mask);
}

}  // namespace

// Gives each component the range 0 to 1, so three components read 0 1 0 1 0 1. Only the upper ends
// are written; the lower ones count on pool_array handing out zeros.
bool image_args_alloc_decode(image_args& args) {
  args.decode = pool_array<float>(mm_pool_temp, 2 * size_t(args.components));
  if (!args.decode) return false;
  for (int32_t i = 0; i < args.components; ++i) args.decode[size_t(2 * i + 1)] = 1;
  return true;
}

bool image_read_arguments(const ps_stack& stack, int operator_name, image_args& args,
                          image_args& mask) {
  args.space_kind = SpaceKind::device_gray;
  if (operator_name == sys::imagemask || operator_name == sys::colorimage) {
    args.operator_name = operator_name;
  }
  // Set before anything is read, because the readers ask is_mask() to choose types, depth and
  // decode.
  if (operator_name == sys::imagemask) {
    args.kind = ImageKind::mask;
    args.color_type = kFillColor;
  }
  if (!read_any_form(stack, operator_name, args, mask) || !check_sizes(args)) return false;
  // A dictionary for imagemask may state another legal depth, such as 8; its samples are still
  // taken as single bits.
  if (args.is_mask()) args.bits = 1;
  return true;
}

// Programs cut pictures into bands. Where one ends the next begins, so that end must come to the
// pixel to which this origin is cleaned.
static void clean_end(const ps_matrix& exact, int32_t width, int32_t height, ps_matrix& m) {
  // The far corner is where the next band has its origin. Cleaning a matrix placed there shows
  // where that band will really begin.
  const ps_point corner = {double(width), double(height)};
  ps_matrix next = exact;
  next.tx = transform_point(corner, exact).x;
  next.ty = transform_point(corner, exact).y;
  matrix_clean(next);
  const ps_point end = transform_point(corner, m);
  const auto missing = [](double wanted, double found) {
    // A difference that stays within one device pixel counts as none, so the matrix is changed
    // only where a gap or an overlap would show.
    return device_pixel(wanted + 0.5) == device_pixel(found + 0.5) ? 0 : wanted - found;
  };
  const double by_x = missing(next.tx, end.x), by_y = missing(next.ty, end.y);
  // Spreading the difference over the whole extent moves the end and leaves the origin alone: an
  // end 0.5 short over 100 columns adds 0.005 to `a`.
  if (m.kind == kDiagonal) m.a += by_x / width, m.d += by_y / height;
  // Turned by a quarter, x depends on the rows and y on the columns, so the divisors change
  // places. General matrices stay as they are.
  if (m.kind == kAntiDiagonal) m.c += by_x / height, m.b += by_y / width;
}

bool image_device_matrix(const image_args& args, ps_matrix& to_device) {
  ps_matrix& m = to_device;
  // The image matrix leads from user space to the image, so its inverse followed by the CTM leads
  // from the image to the device.
  if (!matrix_inverse(args.matrix, m)) return raise_error(PsError::undefinedresult);
  matrix_mult(m, current_gstate->ctm, m);
  // Kept from before the cleaning, since the next band's origin has to be computed from the
  // unrounded matrix.
  const ps_matrix exact = m;
  matrix_clean(m);
  // An empty image has no end to adjust, and its extent would be a divisor of zero.
  if (args.width && args.height) clean_end(exact, args.width, args.height, m);
  matrix_set_kind(m);
  // One test covers all six elements, as an infinity or NaN in any of them makes the sum not
  // finite.
  return std::isfinite(m.a + m.b + m.c + m.d + m.tx + m.ty) ||
         raise_error(PsError::undefinedresult);
}

}  // namespace rip
