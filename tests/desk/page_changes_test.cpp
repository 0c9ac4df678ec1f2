// Changes to many pages at once.
#include "app/shell/output/page_changes.h"

#include <gmock/gmock.h>

#include "app/shell/output/page_files.h"
#include "tests/desk/made_page.h"
#include "tests/platform/test_folder.h"

namespace rip {
namespace {

TEST(PageChanges, AreSeenAtOnceAndWrittenBeforeTheEnd) {
  TestFolder folder;
  SetPageBufferFolder(folder / "");
  const auto make = [&](uint32_t page) {
    ASSERT_TRUE(MadePage().write(folder / "", PageBufferName(page)));
  };
  // Reads the file itself through a device of its own, past any change that still waits. `copies`
  // below opens the page by its number and is shown waiting changes too.
  const auto copies_in_file = [&](uint32_t page) {
    PrivateOsDevice files(folder / "");
    PageBuffer file;
    EXPECT_EQ(file.open(files.entry(), PageBufferName(page), kOpenRead), DeviceError::none);
    return file.page().header.no_copies;
  };
  const auto copies = [](uint32_t page) {
    PageBuffer file;
    EXPECT_TRUE(OpenPageBuffer(file, page));
    return file.page().header.no_copies;
  };
  for (uint32_t page = 0; page < 4; ++page) make(page);
  const int32_t before = copies(0);

  ChangePagesInTurn(std::vector<uint32_t>{0, 1, 2},
                    [](PageDescription& page) { page.header.no_copies = 5; });
  // Pages 1 and 2 now have two changes waiting, and their order counts: 5 and then doubled is 10,
  // while the other way round would end at 5.
  ChangePagesInTurn(std::vector<uint32_t>{1, 2},
                    [](PageDescription& page) { page.header.no_copies *= 2; });
  EXPECT_EQ(copies_in_file(1), before);
  EXPECT_EQ(copies(1), 10);
  // The deletion must also drop what waits for page 2. Otherwise the new file of that number would
  // get changes meant for the old one and not keep its own count.
  DeletePageBufferFiles(2);
  make(2);  // the number is given out again
  FinishPageChanges();
  // Page 0 had only the first change, page 1 both, and page 3 was not among them.
  EXPECT_THAT((std::vector{copies_in_file(0), copies_in_file(1), copies(2), copies(3)}),
              testing::ElementsAre(5, 10, before, before));
}

}  // namespace
}  // namespace rip
