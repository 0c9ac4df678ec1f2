// The size of a page and its place on the media.
#include "app/managers/windows/page_setup_dialogs.h"
#include "app/managers/windows/shown_unit.h"
#include "app/shell/units.h"

namespace rip {
namespace {

// Edits the size of a page and its placement on the media, with the margins computed from them.
// The context tells what the device and the page setup allow, and most enabling follows from it
// once, when the dialog opens. What also depends on the edited values is registered with
// form.always, so that it keeps up with them. The ranges and fields of the controls are set before
// ShownUnit takes them over for conversion.
constexpr double kLargestPage = 9999, kLargestMedia = 99999;
constexpr const char* kMargins[] = {"/Margins[0]", "/Margins[1]", "/Margins[2]", "/Margins[3]"};

void bind_page_size(Form& form, PageLayout& layout, const LayoutContext& context) {
  // Names are asked for by rising index until there are no more; the length of the list is the
  // next index.
  Names sizes;
  while (const char* name = GetPageSizeName(int(sizes.size()))) sizes.push_back(name);
  // The list is captured by copy since it ends with this function, while the layout and the
  // context have to outlive the dialog.
  form.pick_name(
      "/PaperType", [sizes] { return sizes; }, [&] { return layout.paper_type.text(); },
      [&](const std::string& name) { ChoosePageSize(layout, name, context); }, translated);
  const bool editable = context.of_page_setup && !context.fixed_size;
  FxControlShow(form["/PaperType"], context.offers_page_sizes);
  FxControlEnable(form["/PaperType"], editable);
  for (const char* name : {"/PageSize[0]", "/PageSize[1]"}) {
    FxControlItem& item = form[name];
    item.field = with_range(item.field, 0, kLargestPage);
    form.always([&, editable] {
      // A named size fixes width and length, so they can be typed only for "Other" or for a name
      // that does not exist. Where the sizes are not offered the name does not lock them, as the
      // operator could not switch to "Other" there.
      const bool is_named = layout.paper_type != "Other" && PageSizeExists(layout.paper_type);
      FxControlSetReadOnly(item, !editable || (is_named && context.offers_page_sizes));
    });
  }
  ShownUnit(form, "/PageSizeUnits", layout.page_size_units, kInches)
      .convert({"/PageSize[0]", "/PageSize[1]"});
}

void bind_device_size(FxControlItem& item, double inches, bool is_known) {
  // With a getter and no setter the field only displays the size, which the lambda holds by value.
  item.field = {.type = FxType::real, .get = [inches] { return FxValue(float(inches)); }};
  FxControlEnable(item, is_known);
}

void bind_media_size(FxControlItem& item, bool applies, bool editable) {
  item.field = with_range(item.field, -kLargestMedia, kLargestMedia);
  // Enabled and editable are separate: a size that applies can be shown normally and still be
  // closed to typing.
  FxControlEnable(item, applies);
  FxControlSetReadOnly(item, !editable);
}

void bind_media(Form& form, PageLayout& layout, const LayoutContext& context) {
  // A fixed size overrules whatever the context would let the operator edit.
  auto may = [&](unsigned bit) { return context.has(bit) && !context.fixed_size; };
  bind_device_size(form["device_width"], context.device_width(), context.has(kHasWidth));
  bind_device_size(form["device_length"], context.device_length(), context.has(kHasLength));
  bind_media_size(form["/MediaWidth"], context.has(kMediaWidthApplies), may(kMediaWidthEditable));
  bind_media_size(form["/MediaLength"], context.has(kMediaLengthApplies),
                  may(kMediaLengthEditable));
  FxControlEnable(form["/MediaCenterPageWidth"], may(kCentresOnWidth));
  FxControlEnable(form["/MediaCenterPageLength"], may(kCentresOnLength));
  for (const Margin margin : {kLeftMargin, kTopMargin, kRightMargin, kBottomMargin}) {
    FxControlItem& item = form[kMargins[margin]];
    item.field = with_range(item.field, -kLargestMedia, kLargestMedia);
    // The margin is copied because the loop variable ends with its pass; the item refers to the
    // control in the form. Whether a margin is computed can change with the layout, so it is asked
    // again each time.
    form.always([&, margin] {
      FxControlSetReadOnly(item, context.fixed_size || IsMarginComputed(layout, margin, context));
    });
  }
  // Comes after the calls above, since they assign the fields of the device sizes as a whole and
  // would discard a conversion made earlier.
  ShownUnit(form, "/MediaUnits", layout.media_units, kInches)
      .convert({"device_width", "device_length", "/MediaWidth", "/MediaLength", kMargins[0],
                kMargins[1], kMargins[2], kMargins[3]});
}

}  // namespace

bool RunPageLayoutDialog(PageLayout& original, const LayoutContext& context) {
  return edit_record("page_layout", kPageLayoutRecord, original,
                     [&](Form& form, PageLayout& layout) {
                       // Done before the controls are bound, so that they start from the placement
                       // that this context uses.
                       DropUnusedPlacement(layout, context);
                       form["picture"].image = context.picture();
                       // With a fixed size the margins are not computed but stay as they came, and
                       // all of them are read-only.
                       if (!context.fixed_size)
                         form.always([&] { ComputeMargins(layout, context); });
                       bind_page_size(form, layout, context);
                       bind_media(form, layout, context);
                     });
}

}  // namespace rip
