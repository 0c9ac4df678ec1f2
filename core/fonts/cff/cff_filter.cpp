// DecodeType1C: from a file in the Compact Font Format to PostScript that defines one of its fonts.
#include "core/devices/filters/codecs.h"
#include "core/devices/filters/hex.h"
#include "core/fonts/cff/cff_text.h"
#include "core/interp/access.h"
#include "core/interp/dict.h"
#include "core/interp/dictmatch.h"
#include "core/interp/operands.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

// Names in PDF write a byte as # and two digits; some have been written so twice.
std::string decoded_pdf_name(std::string_view name) {
  std::string plain;
  for (char c : name) {
    plain += c;
    size_t size = plain.size();
    if (size < 3 || plain[size - 3] != '#') continue;
    int high = hex_value(static_cast<uint8_t>(plain[size - 2]));
    int low = hex_value(static_cast<uint8_t>(c));
    if (high >= 0 && low >= 0) plain.replace(size - 3, 3, 1, static_cast<char>(high << 4 | low));
  }
  return plain;
}

class CffFilter : public FontFilter {
 public:
  CffFilter(const ps_object& parameters, bool pdf, std::optional<ps_matrix> matrix)
      : parameters_(parameters), pdf_(pdf), matrix_(matrix) {}

 private:
  PsError convert(ByteSpan file, FontText& text) override;
  PsError choose(const cff_font& font, const ps_object& wanted, size_t& number,
                 std::string_view& name) const;

  ps_object parameters_;  // null unless it names a font
  bool pdf_;
  std::optional<ps_matrix> matrix_;  // of a font that has none itself
};

// The first of the wanted names that a font has.
PsError CffFilter::choose(const cff_font& font, const ps_object& wanted, size_t& number,
                          std::string_view& name) const {
  constexpr size_t kCompared = 199;
  std::span<const ps_object> candidates(&wanted, 1);
  if (wanted.is_array()) candidates = {wanted.array, wanted.length};
  for (const ps_object& candidate : candidates) {
    if (!candidate.is(PsType::name) && !candidate.is(PsType::string)) return PsError::typecheck;
    name = candidate.is(PsType::name) ? candidate.name->text()
                                      : as_text({candidate.string, candidate.length});
    for (number = 0; number < font.names.count(); ++number) {
      std::string_view own = as_text(font.names[number]).substr(0, kCompared);
      if (pdf_ ? decoded_pdf_name(own) == name : own == name) return PsError::none;
    }
  }
  return PsError::undefined;
}

PsError CffFilter::convert(ByteSpan file, FontText& text) {
  cff_font font;
  if (PsError error = font.open(file); error != PsError::none) return error;
  const ps_object* wanted =
      parameters_.is(PsType::dict) ? dict_lookup(parameters_, sys::FontName) : nullptr;
  size_t number = 0;
  std::string_view name;
  if (wanted && !(wanted->is_array() && wanted->length == 0)) {
    if (PsError error = choose(font, *wanted, number, name); error != PsError::none) return error;
  } else if (font.names.count() == 1) {
    name = as_text(font.names[0]);
  } else {
    return PsError::undefined;
  }
  // The caller reads in its parameters which font was taken.
  name_record* chosen = cache_name(name);
  if (!chosen || (wanted && !dict_insert_name(parameters_, sys::FontName, ps_name(chosen)))) {
    return pending_error == PsError::limitcheck ? PsError::limitcheck : PsError::VMerror;
  }
  if (PsError error = font.select(number); error != PsError::none) return error;
  if (matrix_) {
    std::array numbers = cff_matrix(*matrix_);
    PsError error = font.top.take(CffKey::FontMatrix, numbers);
    if (error != PsError::none) return error;
  }
  return font.is_cid_keyed() ? write_cid_font(font, name, text)
                             : write_type2_font(font, name, text);
}

}  // namespace

FilterCodec* make_type1c_decoder(const ps_object* parameters, PsError& error) {
  constexpr DictKey kKeys[] = {
      {sys::FontName, {PsType::name, PsType::string, PsType::array, PsType::packed_array}},
      {sys::PDF, {PsType::boolean}},
      {sys::FontMatrix, {PsType::array, PsType::packed_array}}};
  const ps_object* values[std::size(kKeys)] = {};
  if (parameters && !dictmatch(*parameters, kKeys, values)) return nullptr;
  // The dictionary is read and written at the first read, perhaps after a restore.
  if (values[0] && !may_hold(vm->global, *parameters))
    return error = PsError::invalidaccess, nullptr;
  std::optional<ps_matrix> matrix;
  if (values[2] && !object_to_matrix(*values[2], matrix.emplace())) return nullptr;
  auto* filter = new (std::nothrow)
      CffFilter(values[0] ? *parameters : ps_null(), values[1] && values[1]->integer, matrix);
  if (!filter) error = PsError::VMerror;
  return filter;
}

}  // namespace rip
