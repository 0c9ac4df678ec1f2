#!/usr/bin/env bash
# runjob: --dpi 300 --size 245 100 --prep as_plates.inc
exec "${0%/*}/../drivers/from_dvips.make"
