// The store of trap sets.
#include "app/managers/trap_sets.h"

#include "app/managers/page_setup_manager.h"
#include "tests/app/shell.h"

namespace rip {
namespace {

// Saves lists of trap sets for a trapping method, reads them back, and checks which edits are
// taken and which are refused. The tests build their lists with saved(), so each edit starts from
// what a load returned and not from the list as it was built. Edits act on the list in memory;
// SaveTrapSets carries them to the file. Refusals are judged by the text in told, which gathers
// messages until a test clears it.
class TrapSetStore : public Shell {
 protected:
  // The method's file then has these sets and no others.
  static TrapSets saved(const char* method, std::initializer_list<const char*> names) {
    TrapSets list = {method};
    for (const char* name : names) {
      TrapPrefs set = list.new_set();
      set.name = name;
      EXPECT_TRUE(list.add(set));
    }
    EXPECT_TRUE(SaveTrapSets(list));
    return *LoadTrapSets(method);
  }
};

TEST_F(TrapSetStore, EachMethodKeepsItsSets) {
  // This load gives nothing at all, whereas Edgeward, saved below without sets, loads as an empty
  // list.
  EXPECT_FALSE(LoadTrapSets("settrap (Quark)"));
  saved("Edgeward", {});
  TrapSets list = saved("Seamfold", {"Coated"});
  // Replacing a set with an equal one succeeds, but doesn't mark the list as changed.
  EXPECT_TRUE(list.replace(0, list.sets[0]));
  EXPECT_FALSE(list.changed);

  TrapPrefs copy = list.copy_of(0);
  copy.name = "News";
  copy.trap_width = 0.5;
  // Choke has to come before None: placement() then reads None, while image_placement still holds
  // Choke, and both must survive the file.
  copy.set_placement("Choke");
  copy.set_placement("None");
  // The copy is added as index 1 before index 0 goes, which leaves News as the only set.
  EXPECT_TRUE(list.add(copy) && list.remove(0) && list.changed && SaveTrapSets(list));

  list = *LoadTrapSets("Seamfold");
  ASSERT_EQ(list.sets.size(), 1u);
  EXPECT_EQ(list.find("News")->trap_width, 0.5);
  EXPECT_EQ(list.sets[0].placement(), "None");
  EXPECT_EQ(list.sets[0].image_placement, "Choke");
  EXPECT_TRUE(LoadTrapSets("Edgeward")->sets.empty());
  EXPECT_EQ(told, "");
}

TEST_F(TrapSetStore, NamesAreChecked) {
  TrapSets list = saved("Seamfold", {"One", "Two"});
  for (auto [name, said] : {std::pair{"  ", "Please enter a name"},
                            {"(Mine)", "are reserved for standard settings"},
                            {"settrap (Quark)", "This name is reserved"},
                            {"Two", "already in use"}}) {
    TrapPrefs set = list.sets[0];
    set.name = name;
    told.clear();
    // As add returns false, replace runs too, so each name must give its message twice.
    EXPECT_FALSE(list.add(set) || list.replace(0, set));
    EXPECT_EQ(count_of(told, said), 2) << name;
  }
  EXPECT_FALSE(list.changed);
}

TEST_F(TrapSetStore, ASetThatAPageSetupNamesKeepsItsName) {
  TrapSets list = saved("Seamfold", {"Used", "Free"});
  RevalidatePageSetup(*FindPageSetupEntry("Plates"));
  PageSetup setup = FindPageSetupEntry("Plates")->setup;
  setup.ucr_trap.trap_type = "Seamfold";
  setup.ucr_trap.trap_set = "Used";
  SavePageSetup(page_setup_manager.entries.emplace_back(PageSetupEntry{"Trapped"}), setup);

  TrapPrefs set = list.sets[0];
  set.trap_width = 1;
  // A set in use may change its values as long as its name stays.
  EXPECT_TRUE(list.replace(0, set));
  set.name = "Other";
  EXPECT_FALSE(list.may_rename(0) || list.replace(0, set) || list.remove(0));
  EXPECT_EQ(count_of(told, "referred to in page setup \"Trapped\""), 2);
  EXPECT_TRUE(list.replace(1, set));
  // With this flag even a set that the page setup doesn't name can't be removed.
  list.in_page_setup = true;
  EXPECT_FALSE(list.remove(1));
}

TEST_F(TrapSetStore, ADamagedFileIsReportedAndKept) {
  saved("Edgeward", {"Whole", "Broken"});
  std::string text = folder().dv.read("Config/Trapping/Edgeward");
  // The last occurrence belongs to Broken, so Whole stays readable. Both words have ten
  // characters, and the rest of the file doesn't move.
  text.replace(text.rfind("/StepLimit"), 10, "/StepLimbo");
  folder().dv.write("Config/Trapping/Edgeward", text);
  const TrapSets list = *LoadTrapSets("Edgeward");
  EXPECT_EQ(count_of(told, "Error while loading Trap Sets from Config/Trapping/Edgeward"), 1);
  ASSERT_EQ(list.sets.size(), 1u);
  EXPECT_EQ(list.sets[0].name, "Whole");
  EXPECT_EQ(folder().dv.read("Config/Trapping/Edgeward"), text);
  // Loading left the damaged file as it was. Saving replaces it, and its old text must then be
  // found under .bad.
  EXPECT_TRUE(SaveTrapSets(list));
  EXPECT_EQ(folder().dv.read("Config/Trapping/Edgeward.bad"), text);
}

}  // namespace
}  // namespace rip
