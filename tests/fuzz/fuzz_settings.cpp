// Damaged files of settings and of the queues: each text is read as every kind of record, and what
// was read is written again.
#include "app/managers/cassettes.h"
#include "app/managers/media_config.h"
#include "app/managers/page_setup.h"
#include "app/managers/separations_manager.h"
#include "app/managers/trap_sets.h"
#include "app/shell/channels/channel_store.h"
#include "app/shell/output/throughput_file.h"
#include "app/shell/preferences.h"
#include "app/shell/rip_configuration.h"
#include "framework/config/config_text.h"

namespace rip {
namespace {

// Reads the tree into a fresh record and formats it again if that succeeded. The Record type must
// be the one that the descriptor describes. A refused record is not written, as it may be filled
// only in part.
template <typename Record>
void read_as(const FwCfgNode& root, const FwCfgRecordDescriptor& descriptor) {
  Record record;
  if (ReadConfigTree(root, descriptor, &record) == FwCfgResult::ok) {
    // The text is dropped; producing it is the whole trial.
    FwCfgFormat(ConfigTreeOf(descriptor, &record));
  }
}

}  // namespace
}  // namespace rip

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace rip;
  // The text is parsed once and the one tree serves all the readers. Most inputs fit few of the
  // records, and a refusal by one reader does not keep the next from trying.
  FwCfgNode root;
  FwCfgError error;
  // Without a tree there is nothing for the readers to do.
  if (FwCfgParse({reinterpret_cast<const char*>(data), size}, root, error) != FwCfgResult::ok)
    return 0;
  read_as<RipConfiguration>(root, kRipConfigurationRecord);
  read_as<UiPreferences>(root, kUiPreferencesRecord);
  read_as<GeneralPreferences>(root, kGeneralPreferencesRecord);
  read_as<CassetteManager>(root, kCassetteManagerRecord);
  read_as<MediaConfig>(root, kMediaConfigRecord);
  read_as<SeparationsManager>(root, kSeparationsManagerRecord);
  read_as<std::vector<SeparationStyle>>(root, kSeparationStylesRecord);
  read_as<std::vector<TrapPrefs>>(root, kTrapSetsRecord);
  // The page setup, the channels and the queues have reading functions of their own, so they do
  // not go through read_as.
  PageSetup setup;
  ReadPageSetup(root, setup);
  std::vector<InputChannelSettings> channels;
  ReadChannelTree(root, channels);
  ThroughputFile queues;
  ReadThroughputTree(root, queues);
  return 0;
}
