#!/usr/bin/env bash
# Styles, pitches, national sets, colour, bit images, raster, margins and tabs.
# runjob: --raster rgb --dpi 100
repeat() { for _ in $(seq "$1"); do printf "$2"; done; }
printf '\e@Plain\ttab \eEbold\eF \e4italic\e5 \e-1under\e-0 x\eS0sup\eT\eS1sub'
printf '\eT\n\016Wide\n\017condensed\022 \eMelite\eg fifteen\eP\n'
printf '\ep1Proportional Will\ep0\n\n\ew1High\ew0\n'
printf '\eR\002[\\]{|}~\eR\007#\eR\000 \311\315\273\er\005red\er\000\n'
printf '\eK\020\000\377\201B$\377\201B$\377\201B$\377\201B$\e*\047 \000'
repeat 32 '\377\0\017'
printf '\e^\000\004\000\200\377\200\377\200\377\200\377\n'
printf '\e.\001\024\024\030\200\000\200\360\200\377\203\252\n\n'
printf '\el\n\eQ(\r'
repeat 20 'wrap '
printf '\e(^\003\000\001)\202\eD\005\024\000\n\ta\tb\f'
