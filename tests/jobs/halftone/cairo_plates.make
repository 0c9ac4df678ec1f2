#!/usr/bin/env bash
# runjob: --dpi 300 --size 300 200 --prep as_plates.inc
exec "${0%/*}/../drivers/from_cairo.make"
