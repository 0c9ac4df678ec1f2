// What a page paints, counted while the user parameter RecordStats is true. The names are the keys
// under which programs read them.
#pragma once

#include <cstdint>

namespace rip {

struct bitmap_form;
struct path_record;
struct pixel_box;

struct system_stats_record {
  uint32_t Fills = 0;
  uint32_t CharFills = 0;
  uint32_t Type1CharFills = 0;
  uint32_t PatternFills = 0;
  uint32_t RectFills = 0;
  uint32_t CharRectFills = 0;
  uint32_t PatternRectFills = 0;
  uint32_t Strokes = 0;
  uint32_t CharStrokes = 0;
  uint32_t PatternStrokes = 0;
  uint32_t Images = 0;
  uint32_t RotatedImages = 0;
  uint32_t CharImages = 0;
  uint32_t PatternImages = 0;
  uint32_t Masks = 0;
  uint32_t RotatedMasks = 0;
  uint32_t CharMasks = 0;
  uint32_t PatternMasks = 0;
  uint32_t Chars = 0;
  uint32_t CharChars = 0;
  uint32_t PatternChars = 0;
  uint32_t Clips = 0;
  uint32_t PatternClips = 0;
  uint32_t ClipNestMax = 0;
  uint32_t ClipNestTotal = 0;
  uint32_t StateChanges = 0;
  uint32_t ClipChanges = 0;
  uint32_t PatternChanges = 0;
  uint32_t ScreenChanges = 0;
  uint32_t DLObjects = 0;
  uint32_t PatternObjects = 0;
  uint32_t Vignettes = 0;

  // In square pixels.
  double FillArea = 0;
  double RectFillArea = 0;
  double CharArea = 0;
  double ImageArea = 0;
  double MaskArea = 0;
  double RotatedImageArea = 0;
  double RotatedMaskArea = 0;
  double ClipArea = 0;

  uint32_t MaskBytes = 0;
  uint32_t MaskBytesMax = 0;
  uint32_t MaskPixels = 0;
  uint32_t MaskPixelsMax = 0;
  uint32_t ImageBytes = 0;
  uint32_t ImageBytesMax = 0;
  uint32_t ImagePixels = 0;
  uint32_t ImagePixelsMax = 0;
  uint32_t RotatedMaskBytes = 0;
  uint32_t RotatedMaskBytesMax = 0;
  uint32_t RotatedMaskPixels = 0;
  uint32_t RotatedMaskPixelsMax = 0;
  uint32_t RotatedImageBytes = 0;
  uint32_t RotatedImageBytesMax = 0;
  uint32_t RotatedImagePixels = 0;
  uint32_t RotatedImagePixelsMax = 0;
};

extern system_stats_record system_stats;

// They count only while RecordStats is true, and by the device that is painted on: the page, a
// character being cached or a pattern cell.
void stats_count_rectfill(const pixel_box& box);
void stats_count_fill(path_record& path);
void stats_count_stroke();
void stats_count_character(const bitmap_form& form);
struct ImageFigures {
  bool mask;
  bool rotated;
  double pixels;  // samples of the image
  double bytes;
  double width, height;  // of its box on the device
};
void stats_count_image(const ImageFigures& image);  // on the page
void stats_count_cell_image(bool mask);             // elsewhere
void stats_count_clip(const pixel_box& box, uint32_t nesting);
void stats_count_object();  // on the display list
// What the objects from now on have in common.
void stats_count_state(bool clip_changed, bool pattern_changed);

}  // namespace rip
