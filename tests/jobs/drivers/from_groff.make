#!/usr/bin/env bash
# runjob: --dpi 150
groff -Tps -dpaper=a4 -P-pa4 -ms -t "${0%.make}.ms"
