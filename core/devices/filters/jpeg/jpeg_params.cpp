// The parameters of DCTEncode.
#include "core/devices/filters/jpeg/jpeg_params.h"

#include <algorithm>
#include <cmath>

#include "core/interp/dictmatch.h"
#include "core/interp/number.h"

namespace rip::jpeg {

namespace {

// Turns the DCTEncode dictionary into EncoderParams, with defaults for optional entries that are
// absent. The shape is read first, because the number of colors decides how long each later array
// must be; sampling, quantization and Huffman tables follow, and the block count is checked last.
// The first error stops the chain and leaves the parameters partly filled. Components hold indexes
// into shared table lists, so a table given for several components is stored once.
constexpr std::array<uint8_t, 64> kDefaultQuant = {
    16, 11, 12,  14,  12,  10, 16, 14,  13,  14,  34,  17,  16, 19,  24,  40,
    26, 24, 22,  22,  40,  49, 35, 37,  29,  40,  58,  51,  61, 60,  57,  51,
    56, 55, 64,  72,  92,  78, 64, 68,  87,  69,  55,  56,  80, 109, 81,  87,
    95, 98, 103, 104, 103, 62, 77, 113, 121, 112, 100, 120, 92, 101, 103, 99};

// The counts of codes of length 1 to 16 come first, then the symbols in code order, then their
// number, which must be the sum of the counts: here 1 + 5 + 6 = 12.
constexpr HuffmanSpec kDefaultDc = {
    {0, 1, 5, 1, 1, 1, 1, 1, 1}, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}, 12};

constexpr HuffmanSpec kDefaultAc = {
    {0, 2, 1, 3, 2, 4, 4, 3, 5, 5, 5, 2, 0, 0, 1, 125},
    {1,   2,   3,   0,   4,   17,  5,   33,  6,   18,  49,  65,  7,   19,  81,  97,  34,  113, 129,
     20,  50,  145, 161, 177, 8,   35,  66,  82,  193, 21,  51,  98,  114, 209, 225, 240, 130, 9,
     10,  22,  23,  24,  25,  26,  36,  37,  38,  39,  40,  41,  42,  52,  53,  54,  55,  56,  57,
     58,  67,  68,  69,  70,  71,  72,  73,  74,  83,  84,  85,  86,  87,  88,  89,  90,  99,  100,
     101, 102, 103, 104, 105, 106, 115, 116, 117, 118, 119, 120, 121, 122, 131, 132, 133, 134, 135,
     136, 137, 138, 146, 147, 148, 149, 150, 151, 152, 153, 154, 162, 163, 164, 165, 166, 167, 168,
     169, 170, 178, 179, 180, 181, 182, 183, 184, 185, 186, 194, 195, 196, 197, 198, 199, 200, 201,
     202, 210, 211, 212, 213, 214, 215, 216, 217, 218, 225, 226, 227, 228, 229, 230, 231, 232, 233,
     234, 241, 242, 243, 244, 245, 246, 247, 248, 249, 250},
    162};

constexpr std::initializer_list<AllowedType> kArray = {{PsType::array, kReadOnly},
                                                       {PsType::packed_array, kReadOnly}};
// The order matters: read_encoder_params and read_shape pick the values by their position here,
// from 0 for Columns to 8 for ColorTransform.
constexpr DictKey kKeys[] = {
    {sys::Columns, {PsType::integer}, kRequired},
    {sys::Rows, {PsType::integer}, kRequired},
    {sys::Colors, {PsType::integer}, kRequired},
    {sys::HSamples, kArray},
    {sys::VSamples, kArray},
    {sys::QuantTables, kArray},
    {sys::QFactor, {PsType::real, PsType::integer}},
    {sys::HuffTables, kArray},
    {sys::ColorTransform, {PsType::integer}},
};

// Compares the objects themselves, not their elements, so separate tables with equal numbers need
// not count as one.
bool same_object(const ps_object& a, const ps_object& b) {
  return a.type() == b.type() && a.length == b.length && a.bits == b.bits;
}

// The member pointer lets one function fill either h or v. Without an array the components keep
// the factors they have.
PsError read_sampling(const ps_object* array, int Component::*factor, EncoderParams& params) {
  if (!array) return PsError::none;
  if (array->length != params.colors) return PsError::typecheck;
  for (int i = 0; i < params.colors; ++i) {
    const ps_object& value = array->array[i];
    if (!value.is(PsType::integer) || value.integer < 1 || value.integer > 4) {
      return PsError::typecheck;
    }
    params.components[i].*factor = value.integer;
  }
  return PsError::none;
}

// Tables come as strings or arrays of numbers; -1 for an entry that is no number.
double entry(const ps_object& table, int index) {
  if (table.is(PsType::string)) return table.string[index];
  const ps_object& value = table.array[index];
  return value.is(PsType::integer) || value.is(PsType::real) ? number_value(value) : -1;
}
bool is_table(const ps_object& object) {
  return object.is(PsType::string) || object.is_array();
}

PsError read_quant_table(const ps_object& table, double factor, std::array<uint8_t, 64>& quant) {
  if (!is_table(table)) return PsError::typecheck;
  if (table.length != 64) return PsError::rangecheck;
  for (int i = 0; i < 64; ++i) {
    double value = entry(table, i);
    if (value < 0) return PsError::typecheck;
    // The two forms round differently: 17 with a factor of 0.5 gives 9 from a string (8.5 + 0.5)
    // but 8 from an array (17.5 * 0.5 = 8.75).
    value = table.is(PsType::string) ? factor * value + 0.5 : (value + 0.5) * factor;
    // Coefficients are divided by these values, so none may become 0, and each must fit a byte.
    quant[i] = static_cast<uint8_t>(std::clamp(std::trunc(value), 1.0, 255.0));
  }
  return PsError::none;
}

// An object given for several components is one table.
PsError read_quant_tables(const ps_object* array, double factor, EncoderParams& params) {
  if (!array) {
    // The factor has no effect on the default table.
    params.quant.push_back(kDefaultQuant);
    return PsError::none;
  }
  if (array->length != params.colors) return PsError::rangecheck;
  for (int i = 0; i < params.colors; ++i) {
    const ps_object& table = array->array[i];
    int& number = params.components[i].quant;
    // Starts as the index of the next new table; an earlier match lowers it. Tables A, B, B get 0,
    // 1, 1, and the third is not read again because 1 is below the two tables stored.
    number = static_cast<int>(params.quant.size());
    for (int j = 0; j < i; ++j) {
      if (same_object(table, array->array[j])) number = params.components[j].quant;
    }
    if (number < static_cast<int>(params.quant.size())) continue;
    PsError error = read_quant_table(table, factor, params.quant.emplace_back());
    if (error != PsError::none) return error;
  }
  return PsError::none;
}

PsError read_huffman_table(const ps_object& table, HuffmanSpec& spec) {
  if (!is_table(table)) return PsError::typecheck;
  if (table.length < 16) return PsError::rangecheck;
  // Sixteen counts, then at most 256 symbols; entries beyond these are not looked at.
  for (int i = 0; i < table.length && i < 16 + 256; ++i) {
    double value = std::trunc(entry(table, i) + 0.5);
    if (value < 0) return PsError::typecheck;
    if (value > 255) return PsError::rangecheck;
    (i < 16 ? spec.counts[i] : spec.symbols[i - 16]) = static_cast<uint8_t>(value);
    // Adds up the counts, which relies on a new spec whose size starts at 0.
    if (i < 16) spec.size += static_cast<int>(value);
  }
  // The table must hold as many symbols as its counts promise, but may hold more: 30 entries with
  // counts adding up to 12 pass, since 14 symbols are there.
  return spec.valid() && spec.size <= table.length - 16 ? PsError::none : PsError::rangecheck;
}

PsError read_huffman_tables(const ps_object* array, EncoderParams& params) {
  if (!array) {
    params.dc.push_back(kDefaultDc);
    params.ac.push_back(kDefaultAc);
    return PsError::none;
  }
  // Each component has a pair, DC before AC, so entry 5 is the AC table of component 2.
  if (array->length != 2 * params.colors) return PsError::rangecheck;
  for (int i = 0; i < array->length; ++i) {
    auto number_of = [&](int index) -> int& {
      Component& component = params.components[index / 2];
      return index % 2 ? component.ac : component.dc;
    };
    const ps_object& table = array->array[i];
    std::vector<HuffmanSpec>& specs = i % 2 ? params.ac : params.dc;
    number_of(i) = static_cast<int>(specs.size());
    // Starting at the parity of i and stepping by two compares DC tables only with DC tables and
    // AC only with AC, as each kind has its own list and numbering.
    for (int j = i % 2; j < i; j += 2) {
      if (same_object(table, array->array[j])) number_of(i) = number_of(j);
    }
    if (number_of(i) < static_cast<int>(specs.size())) continue;
    // Baseline JPEG has room for two tables of each kind. Repeated objects have been passed over
    // by now, so only a third distinct one fails.
    if (specs.size() == 2) return PsError::rangecheck;
    PsError error = read_huffman_table(table, specs.emplace_back());
    if (error != PsError::none) return error;
  }
  return PsError::none;
}

PsError read_shape(const ps_object* const* values, EncoderParams& params) {
  int* fields[] = {&params.columns, &params.rows, &params.colors};
  // JPEG stores both dimensions in 16 bits, and the components array has four places.
  constexpr int kMost[] = {65535, 65535, 4};
  for (int i = 0; i < 3; ++i) {
    *fields[i] = values[i]->integer;
    if (*fields[i] < 1 || *fields[i] > kMost[i]) return PsError::rangecheck;
  }
  // When the key is absent, three colors are transformed and other numbers of colors are not.
  params.color_transform = values[8] ? values[8]->integer : params.colors == 3;
  if (params.color_transform < 0 || params.color_transform > 2) return PsError::rangecheck;
  for (int i = 0; i < params.colors; ++i) params.components[i].id = static_cast<uint8_t>(i + 1);
  return PsError::none;
}

// Needs the sampling factors in place, and derives the largest ones from them.
PsError check_mcu(EncoderParams& params) {
  int blocks = 0;
  for (int i = 0; i < params.colors; ++i) {
    Component& component = params.components[i];
    if (params.colors == 1) component.h = component.v = 1;  // a single one is not interleaved
    params.max_h = std::max(params.max_h, component.h);
    params.max_v = std::max(params.max_v, component.v);
    blocks += component.h * component.v;
  }
  // JPEG allows at most ten blocks in an interleaved unit: factors of 2x2, 1x1 and 1x1 make 6 and
  // pass, while three components of 2x2 make 12 and fail.
  return blocks > 10 ? PsError::ioerror : PsError::none;
}

}  // namespace

bool read_encoder_params(const ps_object* dict, EncoderParams& params, PsError& error) {
  if (!dict) {
    error = PsError::undefined;
    return false;
  }
  const ps_object* values[std::size(kKeys)];
  // Here `error` is left as it was; the failure is the pending one.
  if (!dictmatch(*dict, kKeys, values)) return false;
  error = read_shape(values, params);
  if (error == PsError::none) error = read_sampling(values[3], &Component::h, params);
  if (error == PsError::none) error = read_sampling(values[4], &Component::v, params);
  double factor = values[6] ? number_value(*values[6]) : 1.0;
  if (error == PsError::none) error = read_quant_tables(values[5], factor, params);
  if (error == PsError::none) error = read_huffman_tables(values[7], params);
  if (error == PsError::none) error = check_mcu(params);
  return error == PsError::none;
}

}  // namespace rip::jpeg
