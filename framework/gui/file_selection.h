// Lets the operator choose files or a folder.
#pragma once

#include <string>
#include <vector>

namespace rip {

struct FxFileFilter {
  std::string description;
  std::string pattern;  // several are separated by ';', and "*.*" is every file
};

struct FxSelectListDescriptor {
  bool folder = false;
  std::string path;  // the folder, or a file in the folder, to start in, as settings name it
  std::string title = "Select File";
  std::string ok_caption = "Select";
  bool must_exist = true;
  bool multiple = false;
  std::vector<FxFileFilter> filters = {{"All Files (*.*)", "*.*"}};
  int filter_index = 0;  // in and out

  // With a label there is one more choice below the files, which must be made.
  std::string extra_label;
  std::vector<std::string> extra_entries;
  std::string extra_text;  // in and out
};

// Whole, absolute names; that of a folder ends in '/'. None when the operator cancelled, and the
// descriptor is as it was then.
std::vector<std::string> FxSelectListRun(FxSelectListDescriptor& descriptor);

}  // namespace rip
