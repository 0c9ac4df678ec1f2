// Media saving gathers finished pages in a folder of their own and gangs them onto flats. A flat
// that is full, has waited long enough or is asked for becomes a job, which puts it together and
// deletes its pages.
//
// Until then each page is a file in the folder. One that is on no flat at the next start is
// "unprocessed", so whenever the program is killed, no page is lost. A flat that registers with
// others stays in the state file, as full, until its pages are gone: the others may be on film
// already, so its pages must not be packed anew.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <set>
#include <span>

#include "app/shell/media_saving/flat_packing.h"
#include "core/devices/os_device.h"

namespace rip {

struct PageDescription;

struct FlatMedia {
  bool roll_fed = false;
  bool x_fed = false;  // the headers of its pages have width and height exchanged
};

// What the program around it does. The last six may be empty.
struct MediaSavingServices {
  std::function<std::optional<FlatMedia>(std::string_view device)> media_of;  // none: unknown
  std::function<void(const std::string& description)> queue_flat;  // a file's name in the folder
  std::function<void(std::string_view text)> warn;
  std::function<int64_t()> clock;  // in milliseconds
  // For a page that its sheet cuts: keeps a whole copy of the file with that path.
  std::function<bool(const std::string& path)> hold_page = {};
  std::function<bool()> view_is_open = {};  // flats wait meanwhile, since it may show their pages
  std::function<void(int32_t job)> saw_job = {};  // whose number names a page in the folder
  std::function<void()> changed = {};
  std::function<void(std::string_view text)> tell = {};  // on the monitor
  std::function<bool(uint64_t bytes)> has_room = {};     // for more pages
};

class MediaSaving {
 public:
  // Loads its state. The folder is a path of the system that ends in a separator.
  MediaSaving(std::string folder, MediaSavingServices services);

  const std::string& folder() const { return folder_; }
  const std::vector<OpenFlat>& flats() const { return state_.flats; }
  const MediaSavingSettings& settings() const { return state_.settings; }
  // False, after a warning and without a change, for a time that is out of range.
  bool set_settings(const MediaSavingSettings& settings);

  // A file of the folder. One that can't be placed stays there, after a warning.
  void AddPGBToMediaSaving(const std::string& name);
  bool has_unprocessed_pages() const { return !unprocessed_.empty() || !interrupted_.empty(); }
  void add_unprocessed_pages();
  // Of the folder, whether or not they are on a flat.
  void for_each_page(const std::function<void(const PageDescription&)>& visit) const;

  // Flats go by their numbers and pages by their files; those that are gone are passed over.
  void OutputFlat(int32_t number);
  void output_overdue_flats();
  void output_closed_flats_without_room();  // between jobs, when their pages are whole
  void delete_pages(std::span<const std::string> names);
  // When a view has closed.
  void ProcessPendingFlats();
  // Once no flat's job is waiting or running.
  void delete_descriptions();

 private:
  // Where a page's first plate has gone.
  struct RememberedPlace {
    int32_t job;
    int32_t group;
    PagePosition position;
  };

  void LoadMediaSavingState();
  int64_t age_of(const OpenFlat& flat) const;
  void read_pages_of(OpenFlat& flat, std::set<std::string>& placed);
  void list_folder(const std::set<std::string>& placed);
  bool read_state(const std::string& name, MediaSavingState& state) const;
  bool write_state(const std::string& name, MediaSavingState state) const;
  bool SaveMediaSavingState();
  enum class Found { nothing, inserted_sheet, page };
  Found describe(const std::string& name, FlatPage& page, OpenFlat& blank);
  bool suits(const OpenFlat& flat, const FlatPage& page, const OpenFlat& blank) const;
  bool try_flat(OpenFlat& flat, const FlatPage& page);
  const OpenFlat& place(const FlatPage& page, OpenFlat blank);
  void forget_places(int32_t running_job);
  void take_for_output(size_t index);
  bool has_room_for_more_on(const OpenFlat& flat) const;
  void take_those_without_room();
  void take_complete_sets(int32_t running_job);
  bool WriteFlatDescription(const OpenFlat& flat);
  void pack_again(size_t index, std::vector<std::string>& left_over);
  void delete_file(const std::string& name) const;

  std::string folder_;
  MediaSavingServices services_;
  PrivateOsDevice files_;
  MediaSavingState state_;
  std::map<std::string, RememberedPlace> places_;  // by the pages' keys
  std::set<int32_t> closed_groups_;                // that take no more pages
  std::vector<OpenFlat> pending_;                  // whose descriptions are still to be written
  // The files of flats that register, each with its last page, which goes when it is out.
  std::vector<std::pair<std::string, std::string>> queued_;
  std::vector<OpenFlat> interrupted_;  // those of an earlier run
  std::vector<std::string> unprocessed_;
  std::vector<std::string> descriptions_;
};

}  // namespace rip
