// The keys of the configuration record, and its defaults.
#include "plugins/jetprint/jetprint_config.h"

#include "plugins/support/output_device.h"

namespace rip::plugin::jetprint {
namespace {

// Ties the fields of the configuration record to the keys they are stored under, and makes a
// record with the defaults. Each key holds the offset of its field, so the program can read and
// write the record without knowing its type. The record also carries a PostScript setup, which
// reads some of the same keys back as parameters of the output device and hands the number of
// copies to the page buffer under the key of its field.
#define TEXT(key, field) \
  { ConfigKind::text, key, offsetof(JetprintConfig, field), sizeof(JetprintConfig::field) }
// No size is given here, as there is for text: the fields named with it are all int32_t.
#define SWITCH(key, field) \
  { ConfigKind::boolean, key, offsetof(JetprintConfig, field) }
// The dialog finds a key by its place in this table, so the first twenty must stay in the order of
// the dialog's rows: /PSopCopies has index 11 and is item 12. The two keys at the end have no
// control. The copies' range of 1 to 99999 is the one to which the setup below clamps.
constexpr ConfigKey kKeys[] = {
    TEXT("/ColorCalFile", calibration_file),
    TEXT("/ColorCorFile", correction_file),
    TEXT("/CslAntiAlias", anti_alias),
    TEXT("/CslPaperSize1", tray_papers[0]),
    TEXT("/CslPaperSize2", tray_papers[1]),
    TEXT("/CslPaperSize3", tray_papers[2]),
    TEXT("/CslPaperSize4", tray_papers[3]),
    TEXT("/CslPaperTray", tray),
    TEXT("/CslPaperDest", output_bin),
    TEXT("/CslOutDest", destination),
    TEXT("/CslOutPort", port),
    {ConfigKind::integer, "/PSopCopies", offsetof(JetprintConfig, copies), 0, 1, 99999},
    SWITCH("/CslFitPage", fit_page),
    SWITCH("/CslAddSep", add_separator),
    SWITCH("/CslTiling", tiling),
    SWITCH("/CslDuplex", duplex),
    SWITCH("/CslRotate", rotate),
    TEXT("/CslFileName", file_name),
    TEXT("/CslFileExt", file_extension),
    TEXT("/CslFolderName", folder),
    SWITCH("/CslOverRip", over_rip),
    {.kind = ConfigKind::text,
     .key = "",  // never stored, so that old page setups run this version's
     .offset = offsetof(JetprintConfig, setup),
     .size = sizeof(JetprintConfig::setup),
     .flags = kConfigPostScript},
};
#undef TEXT
#undef SWITCH

// Runs before each job. The printer makes the copies, so the RIP must make none: NumCopies stays 1,
// and what a job asks for is kept in CM-dict. Only collated ones come from the RIP, set by set,
// where pages are queued: the printer repeats single pages. Without a number #copies holds.
constexpr std::string_view kSetup = R"(
userdict /CM-dict 5 dict put
CM-dict begin
/device currentpagedevice def
/previous device /SensePageDevice get def
/copies device /NumCopies get def
/option { //device /OutputDeviceParameters get exch 2 copy known { get } { pop pop (none) } ifelse } bind def
/inSets {  % request or device inSets boolean
  /Collate 2 copy known { get } { pop pop false } ifelse true eq
  (%pagebuffer%) currentdevparams /MultipleCopies get and
} bind def

<<
  /NumCopies device /NumCopies get
  /SensePageDevice {
    dup length 1 add dict copy
    dup /NumCopies known { //CM-dict /copies 2 index /NumCopies get put } if
    //CM-dict /copies get
    dup type /integertype eq { dup 0 gt } { true } ifelse {
      1 index /Collate known { 1 index } { currentpagedevice } ifelse
      //inSets exec not { pop 1 } if
    } if
    1 index /NumCopies 3 -1 roll put
    //CM-dict /previous get dup null eq { pop } { exec } ifelse
  } bind
  /StartRender <<
    /CM-NumCopies {
      currentpagedevice //inSets exec { 1 } { //CM-dict /copies get } ifelse
      dup null eq { pop /#copies where { /#copies get } { 1 } ifelse } if
      dup type /integertype ne { pop 1 } if
      dup 1 lt { pop 1 } if dup 99999 gt { pop 99999 } if
      (%pagebuffer%) 1 dict dup /PSopCopies 5 -1 roll put setdevparams
    } bind
    /GetUserName {
      statusdict /ForDSC known {
        (%pagebuffer%) 1 dict dup /PSopUser statusdict /ForDSC get put setdevparams
      } if
    } bind
  >>

  % Anti-aliased pages are painted so many times finer, and reduced on their way out.
  << /2x2 2 /3x3 3 /4x4 4 >> /CslAntiAlias option 2 copy known {
    get /ResamplingFactor exch
    /HWResolution [ device /HWResolution get { counttomark 2 add index mul } forall ]
    /OverrideResolution device /OverrideResolution get
  } { pop pop } ifelse
>>
/ColorCalFile option (none) ne /ColorCorFile option (none) ne or
end
exch setpagedevice
{ (%fs%Setup) status { pop pop pop pop (%fs%Setup) run } if } if
)";
// The field has 2500 bytes and one is for the end of the text, so at most 2499 characters fit. A
// setup that was cut short would no longer be a whole PostScript program.
static_assert(kSetup.size() < sizeof(JetprintConfig::setup));

// The size comes from the type of the array, so the limit is that of the very field. A plain
// pointer does not compile here.
template <size_t size>
void set_field(char (&field)[size], std::string_view text) {
  give_text(text, field, size);
}

}  // namespace

// The span refers to a constant table that lives as long as the plug-in is loaded, so the caller
// may keep it and has nothing to free.
std::span<const ConfigKey> config_keys() {
  return kKeys;
}

// The record starts out zeroed, so what is not named below is off or empty: tiling, duplex,
// rotation and the folder. The texts must be spelled as the dialog's lists have them, or the
// default would match no choice.
JetprintConfig default_config() {
  JetprintConfig config = {};
  set_field(config.calibration_file, "none");
  set_field(config.correction_file, "none");
  set_field(config.anti_alias, "None");
  // With four trays, the first three get A4 and the last one A3.
  for (size_t tray = 0; tray < kTrays; ++tray) {
    set_field(config.tray_papers[tray], tray + 1 < kTrays ? "ISO A4" : "ISO A3");
  }
  set_field(config.tray, "Auto Select");
  set_field(config.output_bin, kTopBin);
  set_field(config.destination, kToPort);
  set_field(config.port, "LPT1");
  // One copy, while the other two are switches that are on.
  config.copies = config.fit_page = config.add_separator = 1;
  set_field(config.file_name, "jetprint");
  set_field(config.file_extension, "RTL");
  set_field(config.setup, kSetup);
  return config;
}

}  // namespace rip::plugin::jetprint
