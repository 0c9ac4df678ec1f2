#!/usr/bin/env bash
# showdialog on a real screen with a window manager, worked with real keys: desktop.sh BUILD_FOLDER
set -euo pipefail
if [ -z "${ON_OWN_SCREEN:-}" ]; then
  ON_OWN_SCREEN=1 exec xvfb-run -a -s "-screen 0 1366x768x24" "$0" "$@"
fi
build=$1
work=$(mktemp -d)
export HOME=$work XDG_RUNTIME_DIR=$work NO_AT_BRIDGE=1 GSETTINGS_BACKEND=memory
unset QT_QPA_PLATFORM WAYLAND_DISPLAY DBUS_SESSION_BUS_ADDRESS
echo '<JWM><FocusModel>click</FocusModel></JWM>' >"$work/.jwmrc"
jwm 2>/dev/null &
trap 'kill $(jobs -p) 2>/dev/null; wait; rm -rf "$work"' EXIT

fail() {
  echo "line ${BASH_LINENO[-2]}: $*"
  cat "$work/out" "$work/err"
  exit 1
}
start() {
  "$build/bin/showdialog" "$@" >"$work/out" 2>"$work/err" &
  program=$!
}
in_front() {  # TITLE
  for _ in $(seq 300); do
    [ "$(xdotool getwindowfocus getwindowname 2>/dev/null)" != "$1" ] || return 0
    sleep 0.1
  done
  fail "no window \"$1\" has come to the front"
}
ends_with() {  # STATUS
  wait "$program" && status=0 || status=$?
  [ "$status" = "$1" ] || fail "status $status"
}
says() { grep -qF -- "$2" "$work/$1" || fail "no \"$2\""; }

until xdotool get_desktop >/dev/null 2>&1; do sleep 0.1; done
tiff=$build/plugins/tiffout.i32

start "$tiff"
in_front "Tiff Configuration"
xdotool key alt+s type "Plate (1)"
xdotool key alt+e alt+m type "true"
xdotool key Return
ends_with 0
says out '/TiffStem (Plate \(1\))'
says out '/TiffProcessEnable true'
says out '/TiffProcessCommand (true)'

# The desktop's own chooser, and an alert, each give the keyboard back.
QT_QPA_PLATFORMTHEME=gtk3 start "$tiff"
in_front "Tiff Configuration"
xdotool key alt+f
in_front "Select Folder"
xdotool key Escape
in_front "Tiff Configuration"
xdotool key shift+Tab type --delay 1 "/$(printf '%0300d' 0)"
xdotool key Return
in_front showdialog
xdotool key Return
in_front "Tiff Configuration"
xdotool key Escape
ends_with 1

cp "$tiff" "$work"
echo 'dialgo' >"$work/tiffout.115.dialog"
start "$work/tiffout.i32"
in_front tiffout
xdotool key Escape
ends_with 1
says err "tiffout.115.dialog:1: "

start "$work/tiffout.115.dialog"
ends_with 2
says err "tiffout.115.dialog:1: "

for display in "" :32000; do
  DISPLAY=$display start "$tiff"
  ends_with 2
  [ "$(cat "$work/err")" = "showdialog: there is no display" ] || fail "more than one line"
done
