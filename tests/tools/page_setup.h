// What job control does for pages: the devices that they go through, an output device for them, and
// the page that jobs start with.
#pragma once

#include <string>

#include "core/host_services.h"
#include "tests/tools/pictures.h"

namespace rip {

struct PageOptions {
  std::string raster = "gray";  // mono, gray, rgb or cmyk
  bool run_length = false;
  double dpi = 72;
  // Painted larger and reduced, so that edges have shades, at a resolution that jobs can't change.
  bool smooth = false;
  bool join = false;           // the plates of preseparated jobs
  bool auto_showpage = false;  // what a job has painted without showpage is a page, too
  std::string prep;            // PostScript that runs behind the page setup
  double width = 612;          // points
  double height = 792;
  std::string folder = ".";  // for the pictures
  PictureFormat format = PictureFormat::pnm;
  bool discard = false;   // no pictures at all
  std::string stored;     // a file that gets a hash of each page's bands as they are stored
  double flat_width = 0;  // of the sheets that pages are ganged on, in points; 0: they are not
  double flat_height = 0;
  double flat_margin = 0;
  int flat_order = 0;
};

bool known_raster(const std::string& raster);

// Makes a picture of every page that is finished, named after the job in progress.
void take_pages(const PageOptions& options, HostServices& services);
void name_pages(const std::string& job);
extern bool pages_failed;  // a page buffer was wrong, or its picture could not be written

// The path of a flat's description that is due as a job; empty when there is none. With `all`,
// flats that are not full are due as well.
std::string next_flat(bool all);

// Has the server set each job up inside its save, as with a page setup.
std::string page_setup_text(const PageOptions& options);

}  // namespace rip
