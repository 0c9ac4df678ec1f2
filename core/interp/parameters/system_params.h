// The parameters that configure the whole interpreter; save and restore leave them alone.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace rip {

struct system_params_record {
  std::string SystemParamsPassword;  // empty: none is asked for
  std::string StartJobPassword;
  int32_t MaxFontCache = 0;
  int32_t MaxOutlineCache = 0;
  int32_t MaxUPathCache = 0;
  int32_t MaxFormCache = 0;
  int32_t MaxPatternCache = 0;
  int32_t MaxScreenStorage = 0;
  int32_t MaxDisplayList = 2147483647;
  int32_t MaxDisplayAndSourceList = 2147483647;
  int32_t MaxSourceList = 0;
  int32_t MaxGsaves = 0;
  int32_t MaxInterpreterLevel = 10;
  int32_t TotalMemoryImages = 2147483647;
  int32_t MaxMemoryImage = 2147483647;
  int32_t AsyncMemorySize = 0;
  bool DynamicBands = true;
  int32_t DynamicBandLimit = 0;
  int32_t DefaultImageFileCache = 32768;
  bool CompressImageSource = true;
  int32_t MaxImagePixel = 8192;
  int32_t TickleWarnTime = 0;
  int32_t JobTimeout = 7200;
  int32_t WaitTimeout = 300;
  uint8_t LanguageLevel = 3;  // in effect from the next save or restore
  bool ImagemaskBug = false;
  bool CompositeFonts = true;
  bool ColorExtension = true;
  bool ParseComments = false;
  bool ImmediateRepro = false;
  bool AutoShowpage = false;
  bool AutoPrepLoad = true;
  bool Level1ExpandDict = true;
  bool CountLines = false;
  bool RelevantRepro = true;
  bool ObeySearchDevice[2] = {true, false};
  std::string CurInputDevice;
  std::string CurOutputDevice;
  std::string FontResourceDir = "fonts/";
  std::string GenericResourceDir;
  std::string GenericResourcePathSep = "/";
  uint8_t HintedFonts = 30;              // in tens; 255 always
  uint8_t AccurateRenderThreshold = 14;  // in tens; 50 always
  bool UseAllSetScreen = true;
  bool AccurateScreens = false;
  bool ScreenRotate = false;
  bool ScreenWithinTolerance = false;
  bool ScreenExtraGrays = false;
  bool ScreenDotCentered = false;
  bool ScreenAngleSnap = true;
  int8_t OverrideSpotFunction = -1;
  std::string OverrideSpotFunctionName;  // empty: none
  float OverrideFrequency = 0.0f;
  float OverrideAngle = -1.0f;
  float ScreenZeroAdjust = 0.07f;
  float ScreenAngleAccuracy = 0.004f;
  float ScreenFrequencyAccuracy = 0.02f;
  float ScreenFrequencyDeviation = 0.07f;
  int32_t ScreenLevels[2] = {1024, 1024};
  float ScreenAngles[4] = {15, 75, 0, 45};
  int32_t MaxScreenTable = 1048576 / 4;  // in units of 4
  bool ScreenZeroFromRequest = false;
  bool TPS2 = true;
  float HTCacheLowerThreshold = 0.8f;
  float HTCacheUpperThreshold = 1.0f;
  float PreAllocation = 1.0f;
  bool CacheNewSpotFunctions = true;
  bool AdobeCurrentHalftone = true;
  bool AdobeSetHalftone = false;
  bool PreserveScreens = false;
  bool DetectSeparation = true;
  float MinScreenDetected = 20.0f;
  bool DetectScreenAngles = true;
  float detected_angles[4] = {15, 75, 0, 45};  // -1: no angle
  bool Overprint = true;
  bool UseAllSetTransfer = true;
  std::vector<float> TransferFunction;
  bool TableBasedColor = true;
  bool FasterImageColor = false;
  bool ForcePositive = false;
  bool ReuseColorChains = true;
  bool DeviceImageOptimization = true;
  int8_t CompressBands = 7;
  bool PoorPattern = false;
  bool PoorStrokepath = false;
  bool PoorFlattenpath = false;
  bool PoorClippath[9] = {false, true, true};
  bool RangeCheckPath = true;
  bool ForceStrokeAdjust = true;
  int32_t MinLineWidth[2] = {1, 1};  // horizontal, vertical
  bool AdobeSetFlat = true;
  bool AdobeSetLineJoin = true;
};

extern system_params_record system_params;

}  // namespace rip
