#!/usr/bin/python3
# runjob: --dpi 300 --size 300 200
# Curves, dashes, a clip, tints and text in an embedded Type 1 font, as cairo writes them.
import math
import sys

import cairo

surface = cairo.PSSurface(sys.stdout.buffer, 300, 200)
c = cairo.Context(surface)

c.set_source_rgb(0.9, 0.6, 0.1)
c.arc(70, 70, 50, 0, 2 * math.pi)
c.fill()

c.set_source_rgb(0.1, 0.2, 0.7)
c.set_line_width(6)
c.set_line_cap(cairo.LINE_CAP_ROUND)
c.set_dash([14, 10])
c.move_to(20, 150)
c.curve_to(90, 20, 180, 220, 280, 40)
c.stroke()

c.save()
c.arc(220, 70, 45, 0, 2 * math.pi)
c.clip()
for step in range(10):
    c.set_source_rgb(step / 10, 0.7, 1 - step / 10)
    c.rectangle(170 + 10 * step, 20, 7, 100)
    c.fill()
c.restore()

c.set_source_rgb(0, 0, 0)
c.select_font_face("Nimbus Roman")
c.set_font_size(22)
c.move_to(20, 185)
c.show_text("Ink on paper, 0123456789")
surface.finish()
