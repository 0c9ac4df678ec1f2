# other_orb.tcl REFERENCE FILE: a client that shares neither code nor IDL with the RIP.
package require combat
corba::init

set text {sequence {unsigned short}}
set bytes {sequence octet}
proc wide {text} { lmap character [split $text ""] { scan $character %c } }
proc narrow {units} { join [lmap unit $units { format %c $unit }] "" }
proc exception {name} { list exception IDL:tessarine/RIPInterface/$name:1.0 {} }

set rip [corba::string_to_object [lindex $argv 0]]
puts [corba::dii $rip {{unsigned long} _get_rip_control_impl_version {} {}}]
set version {struct IDL:version:1.0 {a long b long c long stage long text string product string}}
puts [dict values [corba::dii $rip [list $version _get_component_version_info_1 {} {}]]]
puts [lmap name [corba::dii $rip [list [list sequence $text] uni_get_page_setup_names_6 {} {}]] {
  narrow $name
}]
corba::dii $rip {void get_input_channels_running_4 {{out boolean} {out boolean}} {}} active running
puts "$active $running"

set queue [list {unsigned long} uni_queue_local_file_1 \
    [list [list in $text] [list in $text] [list in $bytes]] \
    [list [exception FileNotFound_1] [exception InvalidSetupName_1]]]
foreach {file setup} [list [lindex $argv 1] Nothing /nothing Proof [lindex $argv 1] Proof] {
  catch { corba::dii $rip $queue [wide $file] [wide $setup] "/extra (from afar) def" } answer
  puts [lindex $answer 0]
}

set jobs [corba::dii $rip {Object get_job_admin_1 {} {}}]
puts [$jobs _is_a IDL:tessarine/RIPInterface/RIPAdmin:1.0]
catch {
  corba::dii $jobs [list void kill_job_1 {{in {unsigned long}}} [list [exception NoSuchJob_1]]] 77
} answer
puts [lindex $answer 0]
