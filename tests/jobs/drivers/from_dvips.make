#!/usr/bin/env bash
# runjob: --dpi 300 --size 245 100
set -e
tex -interaction=batchmode "${0%.make}.tex" >/dev/null
dvips -q -T 245bp,100bp -f from_dvips.dvi
