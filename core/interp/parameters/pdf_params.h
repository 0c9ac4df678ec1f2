// How PDF files are read and printed: saved and restored with the VM context.
#pragma once

#include "core/interp/object.h"

namespace rip {

struct acroform_params {
  bool DisplayPasswordValue = false;
  float MultiLineMaxAutoFontScale = 12.0f;
  float MultiLineMinAutoFontScale = 2.0f;
  float MultiLineAutoFontScaleIncr = 0.05f;
  float TextFieldMinInnerMargin = 2.0f;
  bool TextFieldInnerMarginAsBorder = true;
  float TextFieldDefVertDisplacement = 0.3f;
  float TextFieldFontLeading = 0.8f;
};

struct annotation_params {
  bool DoAcroForms = true;
  acroform_params AcroFormParams;
  bool AlwaysPrint = false;
  int32_t DefaultBorderWidth = 1;
};

struct pdf_params {
  bool Strict = false;
  bool MissingFonts = false;
  ps_object PageRange = ps_simple(ps_tag(PsType::array, kUnlimited));
  ps_object OwnerPasswords = ps_simple(ps_tag(PsType::array, kUnlimited));
  ps_object UserPasswords = ps_simple(ps_tag(PsType::array, kUnlimited));
  int32_t PageCropTo = 0;
  int32_t EnforcePDFVersion = 0;
  int32_t AbortForInvalidTypes = 0;
  bool OverridePDFColorManagement = false;
  bool PrintAnnotations = true;
  annotation_params AnnotationParams;
  bool ErrorOnFlateChecksumFailure = true;
};

}  // namespace rip
