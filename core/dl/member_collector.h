// Objects that go into a list of their own instead of the page's bands.
#pragma once

#include "core/dl/display_list.h"
#include "core/dl/member_list.h"

namespace rip {

// Takes what is painted for as long as it lives, whichever graphics states come and go meanwhile.
// The newest one counts. Pending forms are committed before one begins and before it is finished.
class MemberCollector {
 public:
  // Whoever lets blends be found ends their run before the collector goes.
  enum Blends : bool { kBlendsStayApart, kBlendsAreFound };

  explicit MemberCollector(Blends blends = kBlendsStayApart);
  ~MemberCollector();  // frees what has not been taken
  MemberCollector(const MemberCollector&) = delete;
  MemberCollector& operator=(const MemberCollector&) = delete;

  // Null while objects go to the page.
  static MemberCollector* current();

  // False after VMerror. The object is the list's from then on.
  [[nodiscard]] bool add(dl_object* object, const pixel_box& bounds);
  dl_member_list take();
  bool takes_vignettes() const { return blends_; }

 private:
  DisplayListUse page_;
  dl_member_list list_;
  MemberCollector* outer_;
  Blends blends_;
};

// False after VMerror.
[[nodiscard]] bool dl_members_add(dl_member_list& list, dl_object* object, const pixel_box& bounds);
// With the objects.
void dl_members_free(dl_member_list& list);

}  // namespace rip
