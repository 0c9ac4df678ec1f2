#!/usr/bin/env bash
# runjob: --dpi 200 --size 360 250 --prep as_plates.inc
echo "/setpagedevice { pop } def /showpage { showpage stop } bind def"
cat "${0%/*}/../colour/colour_chart.ps"
