#!/usr/bin/env bash
# A host that begins each letter by naming a side of the sheet, in place of a form feed.
# runjob: --dpi 72
printf '\eE\e&a1GLetter\r\n\e&a1GLetter\r\n\e&a2G\e&a0GLetter\e&a3G\r\n\e&a0GLetter\r\n\f\eE'
