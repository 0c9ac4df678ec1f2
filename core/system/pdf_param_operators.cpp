// The PDF parameters: `setpdfparams` and `currentpdfparams`.
#include "core/interp/access.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/parameters.h"
#include "core/interp/parameters/pdf_params.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"

namespace rip {

// Sets and reads the PDF parameters, which live in the interpreter's `vm->pdf`. A table joins each
// key and its allowed types to a setter and a getter, and both operators run over the same table.
// Annotation and form parameters are dictionaries inside that dictionary: their entries call
// `apply_parameters` or `parameters_to_dict` again with a table of their own. The
// `parameter_record` specialisations give each kind of record its place in `vm`, and have to be
// declared before the tables that use them.
template <>
pdf_params& parameter_record<pdf_params>() {
  return vm->pdf;
}
template <>
annotation_params& parameter_record<annotation_params>() {
  return vm->pdf.AnnotationParams;
}
template <>
acroform_params& parameter_record<acroform_params>() {
  return vm->pdf.AnnotationParams.AcroFormParams;
}

namespace {

using P = pdf_params;
using N = annotation_params;
using F = acroform_params;

// Stores the object as it stands. The table has checked no more than its type, so whoever reads a
// page range or a password list later has to look at the elements.
template <auto Field>
bool set_object(const ps_object& value) {
  FieldOf<Field>::value() = value;
  return true;
}
template <auto Field>
bool get_object(ps_object& value) {
  value = FieldOf<Field>::value();
  return true;
}

// Passwords can be set but not asked for.
bool get_no_password(ps_object& value) {
  // The answer is a string of length zero, whether or not a password is set.
  return make_string(size_t{0}, value);
}

constexpr Parameter kAcroFormParameters[] = {
    field<&F::DisplayPasswordValue>(sys::DisplayPasswordValue),
    field<&F::MultiLineMaxAutoFontScale>(sys::MultiLineMaxAutoFontScale),
    field<&F::MultiLineMinAutoFontScale>(sys::MultiLineMinAutoFontScale),
    field<&F::MultiLineAutoFontScaleIncr>(sys::MultiLineAutoFontScaleIncr),
    field<&F::TextFieldMinInnerMargin>(sys::TextFieldMinInnerMargin),
    field<&F::TextFieldInnerMarginAsBorder>(sys::TextFieldInnerMarginAsBorder),
    field<&F::TextFieldDefVertDisplacement>(sys::TextFieldDefVertDisplacement),
    field<&F::TextFieldFontLeading>(sys::TextFieldFontLeading),
};

bool set_acroform(const ps_object& dict) {
  return apply_parameters(dict, kAcroFormParameters);
}
bool get_acroform(ps_object& dict) {
  return parameters_to_dict(kAcroFormParameters, dict);
}

constexpr Parameter kAnnotationParameters[] = {
    field<&N::DoAcroForms>(sys::DoAcroForms),
    {{sys::AcroFormParams, {{PsType::dict, kReadOnly}}}, set_acroform, get_acroform},
    field<&N::AlwaysPrint>(sys::AlwaysPrint),
    field<&N::DefaultBorderWidth>(sys::DefaultBorderWidth),
};

// Called for the AnnotationParams entry while `setpdfparams` is still working on the outer
// dictionary; an AcroFormParams entry in it goes one level deeper.
bool set_annotations(const ps_object& dict) {
  return apply_parameters(dict, kAnnotationParameters);
}
bool get_annotations(ps_object& dict) {
  return parameters_to_dict(kAnnotationParameters, dict);
}

// The flag is for the reader's user to honour, not for a printer.
bool ignore(const ps_object&) {
  // Having a setter at all is what lets a dictionary with this key through.
  return true;
}

constexpr std::initializer_list<AllowedType> kPasswords = {
    PsType::string, {PsType::array, kReadOnly}, {PsType::packed_array, kReadOnly}};

constexpr Parameter kPdfParameters[] = {
    field<&P::Strict>(sys::Strict),
    {{sys::PageRange, kAnyArray}, set_object<&P::PageRange>, get_object<&P::PageRange>},
    {{sys::OwnerPasswords, kPasswords}, set_object<&P::OwnerPasswords>, get_no_password},
    {{sys::UserPasswords, kPasswords}, set_object<&P::UserPasswords>, get_no_password},
    {{sys::HonorPrintPermissionFlag, {PsType::boolean}}, ignore, nullptr},
    field<&P::MissingFonts>(sys::MissingFonts),
    bounded_field<&P::PageCropTo, 0, 4>(sys::PageCropTo),
    bounded_field<&P::EnforcePDFVersion, 0, 2>(sys::EnforcePDFVersion),
    bounded_field<&P::AbortForInvalidTypes, 0, 1>(sys::AbortForInvalidTypes),
    field<&P::OverridePDFColorManagement>(sys::OverridePDFColorManagement),
    field<&P::PrintAnnotations>(sys::PrintAnnotations),
    {{sys::AnnotationParams, {{PsType::dict, kReadOnly}}}, set_annotations, get_annotations},
    field<&P::ErrorOnFlateChecksumFailure>(sys::ErrorOnFlateChecksumFailure),
};

}  // namespace

namespace op {

// The dictionary is popped only after it has been applied, so a failed call leaves it on the
// stack.
bool setpdfparams() {
  if (!check_parameter_dict() || !apply_parameters(operand(0), kPdfParameters)) return false;
  pop_operands(1);
  return true;
}

// Nothing is pushed until the whole dictionary has been built.
bool currentpdfparams() {
  ps_object dict;
  return parameters_to_dict(kPdfParameters, dict) && push_operand(dict);
}

}  // namespace op
}  // namespace rip
