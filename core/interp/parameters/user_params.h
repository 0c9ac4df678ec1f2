// The parameters that belong to a job: saved and restored with the VM context.
#pragma once

#include "core/interp/object.h"

namespace rip {

struct user_params {
  // Limits of caches, stacks and memory.
  int32_t MaxFontItem = 32768;
  int32_t MinFontCompress = 256;
  int32_t MaxUPathItem = 0;
  int32_t MaxFormItem = 0;
  int32_t MaxPatternItem = 0;
  int32_t MaxScreenItem = 0;
  int32_t MaxOpStack = 65536;
  int32_t MaxDictStack = 65536;
  int32_t MaxExecStack = 65536;
  int32_t MaxLocalVM = 0;  // set at start-up from the size of local VM
  int32_t VMReclaim = -2;
  int32_t VMThreshold = 500000;

  // Colour, overprint and job switches.
  bool OverprintBlack = false;
  bool OverprintBlackOnly = true;
  bool OverprintProcess = true;
  bool OverprintGray = false;
  bool OverprintWhite = false;
  bool AutomaticBinding = true;
  bool NegativeJob = false;
  bool IgnoreSetTransfer = false;
  bool IgnoreSetBlackGeneration = false;
  bool ImpositionForceErasePage = false;
  int32_t ForceFontCompress[10] = {100, 100, 100, 100, 100, 100, 100, 100, 100, 100};
  bool NeverRender = false;
  bool VignetteDetect = false;
  bool PhotoshopInput = false;
  bool AdobeFilePosition = false;
  int32_t VignetteMinFills = 6;
  float VignetteLinearMaxStep = 0.1f;
  float VignetteLogMaxStep = 0.1f;
  bool RecordStats = false;
  bool VignetteReplacement = false;
  bool IdiomRecognition = true;
  bool RejectPreseparatedJobs = false;
  float ResolutionFactor = -1.0f;  // not above 0: reported as null
  int8_t HalftoneMode = 0;
  bool AccurateScreens = false;
  bool AdobeArct = false;
  uint8_t ShadingAntiAliasDefault = 2;  // 1 DefaultTrue, 2 DefaultFalse, 3 ForceTrue, 4 ForceFalse
  float MinShadingSize = 0.25f;
  int32_t GouraudLinearity = 1;
  int32_t BlendLinearity = 1;
  int32_t MaxSuperScreen = 1016;
  ps_object TransferFunction = ps_null();
  uint32_t transfer_serial = 0;  // unique to each setting of TransferFunction; 0 when it is empty
  bool UseAllSetTransfer = true;
  bool AdobeCIETransfers = false;
  bool HalftoneColorantMapping = true;
  bool RecombineWeakMergeTest = false;
  float RecombineTrapWidth = 0.144f;
  bool UseScreenCacheName = false;
  bool IgnoreOverprintMode = false;
  bool TransformedSpotOverprint = false;
  bool SilentFontFault = false;
  float FasterColorSmoothness = 0.04f;
  bool AdobeProcessSeparations = false;
  bool InterpolateAllImages = false;
  bool InterpolateAllMasks = false;
  float MinSmoothness = 0.000244140625f;
  float MaxSmoothness = 1.0f;
};

}  // namespace rip
