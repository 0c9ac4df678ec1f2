// Units of measure and sizes of pages.
#include "app/shell/units.h"

#include <algorithm>
#include <cmath>

#include "app/shell/shutdown.h"
#include "framework/config/config_resources.h"

namespace rip {
namespace {

// Converts between units of measure and looks up page sizes by name or by dimensions. The units,
// the menus of units and the page sizes come from three configuration files, each read at first
// use and then kept in a static table. Loading checks the units and menus against each other and
// ends the program if something crucial is missing, so that later look-ups can count on it. The
// names handed out as `const char*` point into these tables and stay valid while the program runs.
struct Unit {
  ConfigName name, short_name, base_name;
  float factor = 1;  // so many make one of the base unit

  // A factor of 1 marks a base unit, which is its own base whatever `base_name` says.
  std::string_view base() const { return factor == 1 ? name : base_name; }
};
struct MenuEntry {
  ConfigName name;
};
// All entries of a menu share its base unit; load_menus sees to that.
struct UnitsMenu {
  ConfigName name, base_name;
  std::vector<MenuEntry> entries;
};
// Width and height are measured in `units`.
struct PageSize {
  ConfigName name;
  float width = 1, height = 1;
  ConfigName units;
};

constexpr ConfigKey kUnitKeys[] = {
    RIP_KEY(Unit, name, "/Name"),
    RIP_KEY(Unit, short_name, "/ShortName"),
    RIP_KEY(Unit, base_name, "/BaseUnitName"),
    RIP_KEY(Unit, factor, "/ConversionFactor"),
};
constexpr ConfigKey kEntryKeys[] = {RIP_KEY(MenuEntry, name, "/Name")};
constexpr ConfigKey kMenuKeys[] = {RIP_KEY(UnitsMenu, name, "/MenuName"),
                                   RIP_KEY(UnitsMenu, base_name, "/BaseUnitName")};
constexpr ConfigKey kSizeKeys[] = {
    RIP_KEY(PageSize, name, "/Name"),
    RIP_KEY(PageSize, width, "/Width"),
    RIP_KEY(PageSize, height, "/Height"),
    RIP_KEY(PageSize, units, "/Units"),
};
constexpr FwCfgRecordDescriptor kEntry = {"MenuEntries", kEntryKeys};
constexpr FwCfgSubRecord kMenuLists[] = {RIP_LIST(UnitsMenu, entries, kEntry)};
constexpr FwCfgRecordDescriptor kUnit = {"UnitsTable", kUnitKeys};
constexpr FwCfgRecordDescriptor kMenu = {"UnitsMenusTable", kMenuKeys, kMenuLists};
constexpr FwCfgRecordDescriptor kSize = {"PageSizeTable", kSizeKeys};

constexpr const char* kMissingUnit = "Missing crucial unit in Unit Database";

// The shop's own table, or else the factory's.
template <typename Element, const FwCfgRecordDescriptor& record>
std::vector<Element> read_table(const std::string& file, const char* unreadable,
                                const char* wrong) {
  const std::string own = "ConfigDIR/" + file;
  FwCfgNode root;
  std::vector<Element> table;
  // The factory's table is used only where the shop has no file of its own. One that exists but
  // can't be read ends the program instead of being passed over.
  if (ParseConfigFile(FindConfigFile(own).empty() ? "Factory/" + own : own, root) !=
      FwCfgResult::ok) {
    fatal_exit(unreadable);
  }
  if (ReadConfigTree(root, kConfigList<Element, record>, &table) != FwCfgResult::ok)
    fatal_exit(wrong);
  return table;
}

// The answer points into the table, so the table must outlive it. Of two elements with the same
// name the first is found.
template <typename Element>
const Element* named(const std::vector<Element>& table, std::string_view name) {
  auto found = std::ranges::find_if(table, [&](const Element& one) { return one.name == name; });
  return found == table.end() ? nullptr : &*found;
}

std::vector<Unit> load_units() {
  auto table = read_table<Unit, kUnit>("UnitsInfo", "Failed to read in Units Database",
                                       "Failed to load Units Database");
  for (const Unit& unit : table) {
    // Written as a negation so that a factor that is not a number fails too. UnitConversionFactor
    // divides by it, so zero must not get through.
    if (!named(table, unit.base()) || !(unit.factor > 0)) fatal_exit(kMissingUnit);
  }
  for (const char* name : {"inches", "feet", "points", "dpi", "lpi", "minutes"}) {
    if (!named(table, name)) fatal_exit(kMissingUnit);
  }
  return table;
}

const std::vector<Unit>& units() {
  // Loaded by the first call; later calls get the same table.
  static const std::vector<Unit> table = load_units();
  return table;
}

std::vector<UnitsMenu> load_menus() {
  constexpr const char* kFailed = "Failed to read in Units Menu Database";
  auto table = read_table<UnitsMenu, kMenu>("UnitsMenus", kFailed, kFailed);
  for (const UnitsMenu& menu : table) {
    if (!named(units(), menu.base_name)) fatal_exit(kMissingUnit);
    for (const MenuEntry& entry : menu.entries) {
      const Unit* unit = named(units(), entry.name);
      // Two entries of one menu can thus be converted into each other without ending in
      // "Incompatible units".
      if (!unit || menu.base_name != unit->base()) fatal_exit("Read in an invalid menu");
    }
  }
  for (const char* name : {"StandardLengths", "StandardResolutions", "StandardTimes"}) {
    if (!named(table, name)) fatal_exit("Cannot find required menus");
  }
  return table;
}

std::vector<PageSize> load_page_sizes() {
  constexpr const char* kFailed = "Failed to load Page Sizes Database";
  auto table = read_table<PageSize, kSize>("PageSizeInfo", kFailed, kFailed);
  if (!named(table, "A4")) fatal_exit("A4 must be provided by Page Sizes Database");
  // Must stay last: page_size and FindPageSizeName take the last element as their answer for what
  // they can't find.
  table.push_back({"Other", 1, 1, "inches"});
  return table;
}

const std::vector<PageSize>& page_sizes() {
  static const std::vector<PageSize> table = load_page_sizes();
  return table;
}

// An unknown name gives "Other", so its width and height come out as 1 inch each.
const PageSize& page_size(std::string_view name) {
  const PageSize* size = named(page_sizes(), name);
  return size ? *size : page_sizes().back();
}

}  // namespace

double UnitConversionFactor(std::string_view from, std::string_view to) {
  const Unit *first = named(units(), from), *second = named(units(), to);
  if (!first || !second) fatal_exit("Cannot find unit");
  // Units convert only within one base: inches to minutes ends the program.
  if (first->base() != second->base()) fatal_exit("Incompatible units");
  // Both factors count from the common base. With inches as base and 72 points to the inch, inches
  // to points gives 72 / 1 = 72, and points to inches 1 / 72.
  return double{second->factor} / first->factor;
}

void RepairUnitName(ConfigName& unit, std::string_view other) {
  const Unit *given = named(units(), unit), *known = named(units(), other);
  if (!known) fatal_exit("Cannot find unit");
  // An unknown unit, or one of another kind than `other`, is replaced. Only the name changes; a
  // value that goes with it is not converted.
  if (!given || given->base() != known->base()) unit = other;
}

const char* GetUnitShortName(std::string_view unit) {
  const Unit* found = named(units(), unit);
  return found ? found->short_name.bytes : nullptr;
}

const char* GetUnitsMenuEntry(std::string_view menu, int index) {
  static const std::vector<UnitsMenu> menus = load_menus();
  const UnitsMenu* found = named(menus, menu);
  if (!found) fatal_exit("Failed to find a menu");
  // An index outside the menu gives null, so a caller can count up from 0 until then. An unknown
  // menu, by contrast, ends the program.
  return index >= 0 && index < std::ssize(found->entries) ? found->entries[index].name.bytes
                                                          : nullptr;
}

const char* GetPageSizeName(int index) {
  // The last valid index is that of "Other".
  return index >= 0 && index < std::ssize(page_sizes()) ? page_sizes()[index].name.bytes : nullptr;
}

bool PageSizeExists(std::string_view name) {
  return named(page_sizes(), name);
}

double GetPageSizeWidth(std::string_view units, std::string_view name) {
  return ConvertUnits(page_size(name).width, page_size(name).units, units);
}

double GetPageSizeHeight(std::string_view units, std::string_view name) {
  return ConvertUnits(page_size(name).height, page_size(name).units, units);
}

// Width and height are in inches, and each may be off by 0.01. An A4 of 210 by 297 mm is about
// 8.268 by 11.693 inches, so 8.27 by 11.69 finds it. The sides are not swapped: a page lying on
// its side matches only a size that is listed that way. The first match in the table wins.
const char* FindPageSizeName(double width, double height) {
  constexpr double kNear = 0.01;
  for (const PageSize& size : page_sizes()) {
    if (std::abs(ConvertUnits(size.width, size.units, "inches") - width) <= kNear &&
        std::abs(ConvertUnits(size.height, size.units, "inches") - height) <= kNear) {
      return size.name.bytes;
    }
  }
  return page_sizes().back().name.bytes;
}

}  // namespace rip
