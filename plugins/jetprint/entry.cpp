// The plug-in that prints pages on a colour page printer which speaks PJL and PCL 5. It has one
// device and asks the program for no service, so it does without the frame of plugins/support.
#include <algorithm>
#include <exception>
#include <list>
#include <ranges>
#include <string>
#include <utility>

#include "plugins/jetprint/config_dialog.h"
#include "plugins/jetprint/description.h"
#include "plugins/jetprint/print_job.h"
#include "plugins/support/config_keys.h"

namespace rip::plugin::jetprint {
namespace {

constexpr int64_t kOldestHost = 15, kAttachLayout = 3;

// Pages for several printers may come by turns, also while one of them is out of order and only
// tried now and then. The job of each goes on where it was.
struct Attachment {
  explicit Attachment(DeviceCall& call) : messages(call) { ways.emplace_front("", messages); }

  // False where no job is open.
  bool return_to(const std::string& way) {
    const auto known = std::ranges::find(ways, way, &Way::name);
    if (known == ways.end()) return false;
    ways.splice(ways.begin(), ways, known);
    return true;
  }
  void turn_to(const std::string& way) {
    ways.remove_if([](const Way& one) { return one.jobs.are_over(); });
    if (return_to(way)) return;
    // A job may have a print file for each letter.
    constexpr ptrdiff_t kMostFiles = 16;
    const auto has_file = [](const Way& one) { return one.jobs.has_print_file(); };
    if (std::ranges::count_if(ways, has_file) >= kMostFiles) {
      ways.erase(std::prev(std::find_if(ways.rbegin(), ways.rend(), has_file).base()));
    }
    ways.emplace_front(way, messages);
  }
  // A program that names no page has but one job, which may have gone several ways.
  void end_others(DeviceCall& call) {
    for (Way& other : ways | std::views::drop(1)) {
      other.jobs.begin_job_end(call);
      other.jobs.finish_job_end(call);
    }
  }

  PfiMessageBuffer messages;
  struct Way {
    Way(std::string_view to, PfiMessageBuffer& messages) : name(to), jobs(messages) {}
    std::string name;
    PrintJobs jobs;
  };
  std::list<Way> ways;  // the one at hand comes first, and the one before that behind it
};

// No static destructor ends it: a program that exits without selector 6 may have the writer at
// work.
Attachment* attachment = nullptr;
ConfigDialog dialog;

template <class Block>
Block& block_of(void* parameters) {
  return *static_cast<Block*>(parameters);
}

bool is_supported(int64_t selector) {
  constexpr int64_t kOthers[] = {0, 2, 3, 4, 5, 6, 8, 10, 11, 12, 13, 14, 42, 43, 46, 48, 902};
  return (selector >= 20 && selector <= 28) || std::ranges::count(kOthers, selector) != 0;
}

void identify(IdentifyBlock& block) {
  block.kind = PluginKind::output_device;
  block.spare = 0;
  block.compatible = block.layout > 0 && block.major >= kOldestHost;
}

bool attach(DeviceCall& call, const AttachBlock& block) {
  if (block.layout < kAttachLayout) return false;
  delete std::exchange(attachment, nullptr);
  call.plugin_object = attachment = new Attachment(call);
  call.attached = call.busy = 1;
  call.error = 0;
  const std::string product = kProductName;
  for (const KeptDocument& left : documents_left_in(documents_in(call))) {
    attachment->ways.emplace_back(left.printer, attachment->messages).jobs.deliver_left(left);
  }
  attachment->messages.print("! Copyright Quenby. All rights reserved.\n");
  attachment->messages.print("! " + product + " for the Quenby Corvel RIP\n");
  attachment->messages.print("! Quenby " + product + " : Version " RIP_VERSION "\n");
  return true;
}

// One option without a name stands in the place of the usual ones: there is no film to feed or cut.
void give_menu_option(MenuOption& option) {
  option = {option.index, "", MenuOption::kSeparator, 0};
  if (option.index == 0) option.name[0] = ' ';
}

bool answer_configuration(Selector selector, const DeviceCall& call, void* parameters) {
  const auto result = [=] { return block_of<ConfigBlock>(parameters).result; };
  switch (selector) {
    case Selector::config_keys_size:
      *static_cast<uint32_t*>(result()) = uint32_t(pfi_key_table_size(config_keys()));
      return true;
    case Selector::config_size:
      *static_cast<uint32_t*>(result()) = sizeof(JetprintConfig);
      return true;
    case Selector::config_keys:
      pfi_key_table_copy(result(), config_keys());
      return true;
    case Selector::config_defaults: {
      const JetprintConfig config = default_config();
      std::memcpy(result(), &config, sizeof config);
      return true;
    }
    case Selector::dialog:
      return ConfigDialog::describe(block_of<DialogBlock>(parameters));
    case Selector::dialog_items:
      return dialog.give_items(block_of<DialogItemsBlock>(parameters),
                               std::string(call.data_folder) + call.plugin_folder);
    default:
      return dialog.give_choice(block_of<DialogChoiceBlock>(parameters));
  }
}

bool answer_attached(Selector selector, DeviceCall& call, void* parameters) {
  if (call.page && selector == Selector::page_open) attachment->turn_to(way_of(*call.page, call));
  if (call.page && selector == Selector::job_end_begin &&
      !attachment->return_to(way_of(*call.page, call))) {
    return false;
  }
  PrintJobs& jobs = attachment->ways.front().jobs;
  switch (selector) {
    case Selector::page_open:
      jobs.open_page(call);
      return true;
    case Selector::page_band:
      jobs.take_band(call, block_of<BandBlock>(parameters));
      return true;
    case Selector::page_idle:
      jobs.idle(call);
      return true;
    case Selector::page_close:
      jobs.close_page(call, block_of<CloseBlock>(parameters).failed != 0);
      return true;
    case Selector::job_end_begin:
      if (!call.page) attachment->end_others(call);
      jobs.begin_job_end(call);
      return true;
    case Selector::job_end_finish:
      jobs.finish_job_end(call);
      return true;
    default: {
      auto& block = block_of<MessageBlock>(parameters);
      return block.type == MessageBlock::kFetchText && attachment->messages.exchange(block);
    }
  }
}

bool answer(Selector selector, DeviceCall& call, void* parameters) {
  if (!is_supported(int64_t(selector))) return false;
  if (selector >= Selector::config_keys_size && selector <= Selector::dialog_choice) {
    return answer_configuration(selector, call, parameters);
  }
  switch (selector) {
    case Selector::supports:
      return is_supported(block_of<SupportsBlock>(parameters).selector);
    case Selector::identify:
      identify(block_of<IdentifyBlock>(parameters));
      return true;
    case Selector::attach:
      return attach(call, block_of<AttachBlock>(parameters));
    case Selector::shut_down:
      delete std::exchange(attachment, nullptr);
      call.plugin_object = nullptr;
      return true;
    case Selector::describe_device:
      return describe_device(block_of<DescribeDeviceBlock>(parameters));
    case Selector::raster_format:
      return describe_colour_mode(block_of<RasterFormatBlock>(parameters));
    case Selector::page_sheet:
      return describe_sheet(call, block_of<SheetBlock>(parameters));
    case Selector::menu_option:
      give_menu_option(block_of<MenuOption>(parameters));
      return true;
    case Selector::clear_error:
      call.error = 0;
      return true;
    case Selector::error_text:
    case Selector::menu_action:
    case Selector::page_finish:
      return true;
    default:
      return attachment && answer_attached(selector, call, parameters);
  }
}

}  // namespace
}  // namespace rip::plugin::jetprint

RIP_PLUGIN_EXPORT int16_t PLUGIN(int16_t selector, void* context, void* parameters) {
  using namespace rip;
  // Nothing may be thrown into the program.
  try {
    auto& call = *static_cast<DeviceCall*>(context);
    return plugin::jetprint::answer(Selector(selector), call, parameters) ? 0 : -1;
  } catch (const std::exception&) {
    return -1;
  }
}
