// PostScript VM as the collector finds its way through it. No operator starts a collection: whoever
// does needs roots for all that native code holds, of which ps_vm_roots_scan knows only the tables
// that lie in the VM themselves.
#pragma once

#include "core/interp/object.h"

namespace rip {

struct ScanState;

// At start-up, once the VM exists.
void vm_format_init();

// Keeps what a run of objects refers to; also for a root of objects.
bool ps_object_scan(ScanState& state, void* base, void* limit);
// The names, the save levels with what restore will put back, idioms, the lists of files and
// graphics states, and whatever has been registered.
bool ps_vm_roots_scan(ScanState& state);

// For rooms above this one that keep a table of their own records in the VM.
using VmTableScan = void (*)(ScanState& state);
void register_vm_table(VmTableScan scan);

// ---------------------------------------------------------------- between the owners of records

void fix_object(ScanState& state, const ps_object& object);
void fix_dict(ScanState& state, dict_body* dict);
void fix_gstate(ScanState& state, const gstate_record& gstate);
// For a copy of one that lies among the strings.
void fix_gstate_fields(ScanState& state, const gstate_record& gstate);
void fix_name(ScanState& state, const name_record& name);

void fix_name_table(ScanState& state);   // names.cpp
void fix_save_levels(ScanState& state);  // vm.cpp
void fix_idioms(ScanState& state);       // idioms.cpp

}  // namespace rip
