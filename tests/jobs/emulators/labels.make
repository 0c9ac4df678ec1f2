#!/usr/bin/env bash
# A bar code font is chosen by its number, and then by its symbol set and whatever else the host says:
# the first four pages are the same. So are the next two, whose second picture is plain behind a packed one,
# and the last, with text below a picture whose white rows are sent or left out.
# runjob: --dpi 75
printf '\eE'
for height in '1\000\310' '2\001\220'; do  # 12 and 24 points
  printf "\e*c${height:0:1}D\e)s64W\000@\000\001\000\000\000\000\000\000\000\000\000\000\000\031\000\170${height:1}"
  printf '\000%.0s' {1..44}
  printf "\e*c65E\e(s20W\004\000\016\001\000\000\000\000\000\000\000\010\000\00${height:0:1}\000\170"
  printf '\377%.0s' {1..4}
done
for choice in '(2X' '(0Y\e(s0p10h24V' '(0Y\e(s1p30v1s3b4099T' '(0Y\e(s12h23V'; do
  printf "\e(3@\e(8UA\e${choice}A\e(8U\e(s0p10h12v0s0b3TA\r\f"
done
for method in '\e*b0M' ''; do
  printf "\eE\e*b2M\e*r1A\e*b2W\375\252\e*rC\e*p300X\e*r1A${method}\e*b4W\375\252\252\252\e*rC\f"
done
for white in "$(printf '\\e*b0W%.0s' {1..29})" ''; do
  printf "\eE\e*r30T\e*r1A\e*b1W\377$white\e*rBA\f"
done
