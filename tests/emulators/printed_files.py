#!/usr/bin/python3
"""printed_files.py RUNJOB: files in the three printer languages, judged by the programs that wrote them."""
import io
import os
import pathlib
import re
import struct
import subprocess
import sys
import tempfile
import unittest

import numpy
from PIL import Image, ImageFilter

RUNJOB = sys.argv.pop(1)
ESC = b"\x1b"
RESET = ESC + b"E"


def output(command, given=b"", **environment):
    return subprocess.run(command, input=given, shell=True, check=True, capture_output=True,
                          env=dict(os.environ, **environment)).stdout


def ink(picture):
    return numpy.array(picture.convert("RGB")).min(axis=2) < 250


def cropped(dots):
    rows, columns = numpy.nonzero(dots)
    return dots[rows.min():rows.max() + 1, columns.min():columns.max() + 1]


def strays(dots, other, distance):
    """How many dots have none of the other picture within that distance."""
    near = Image.fromarray(other).convert("L").filter(ImageFilter.MaxFilter(2 * distance + 1))
    return int((dots & (numpy.array(near) == 0)).sum())


def cells(dots, width, height, left=0, top=0):
    """For each line of text, the columns that have ink in their middle."""
    lines = {}
    for y, x in zip(*numpy.nonzero(dots)):
        if 2 < (x - left) % width < width - 3 and (y - top) % height in range(height // 3, height // 2):
            lines.setdefault((y - top) // height, set()).add((x - left) // width)
    return lines


class Printing(unittest.TestCase):
    def pages(self, job, options="", error=None):
        with tempfile.TemporaryDirectory() as folder:
            pathlib.Path(folder, "job").write_bytes(job)
            run = subprocess.run([RUNJOB, *options.split(), "job"], cwd=folder, capture_output=True)
            self.said = run.stdout.decode()
            self.assertEqual(run.returncode, 1 if error else 0, self.said)
            self.assertIn(error or "", self.said)
            names = sorted(pathlib.Path(folder).glob("job-*"), key=lambda name: (len(name.name), name))
            return [Image.open(io.BytesIO(name.read_bytes())) for name in names]

    def page(self, job, options=""):
        (page,) = self.pages(job, options)
        return ink(page)

    def assert_near(self, one, other, distance):
        self.assertGreater(one.sum(), 100)
        self.assertEqual((strays(one, other, distance), strays(other, one, distance)), (0, 0))


class Plots(Printing):
    POINTS = b"0 0\n1 1\n2 4\n3 2\n4 7\n\n0 3\n1 5\n2 1\n3 6\n4 2\n"

    def test_graphs(self):
        for version, style in [("1", "-S 4 .04"), ("1.5", "-S 6 .05 -m 2"), ("1.5", "-q 1"),
                               ("2", "-S 4 .04 -m 3"), ("2", "-C -q 0.4")]:
            with self.subTest(version=version, style=style):
                graph = f"graph -F HersheySerif -L Title -X across -Y up -B {style} "
                plot = output(graph + "-T hpgl", self.POINTS, HPGL_VERSION=version)
                corners = plot.split(b"IP")[1].split(b";")[0].split(b",")
                left, bottom = (round(int(units) * 72 / 1016) for units in corners[:2])
                page = self.page(plot, "--raster rgb")[792 - bottom - 576:792 - bottom, left:left + 576]
                picture = output(graph + "-T pnm --bitmap-size 576x576", self.POINTS)
                # Dashes are counted in whole pixels there, so they fall on other places.
                self.assert_near(page, ink(Image.open(io.BytesIO(picture))),
                                 4 if "-m" in style else 2)

    def test_arcs_and_wedges(self):
        plot = (b"IN;SP1;PA0,0;EA6000,6000;PA1500,1500;CI900;CI500,60;PD;AA2500,1500,-200;AR0,700,100,25;"
                b"PU;PA4200,4200;EW1200,20,110;EW-900,0,60,20;PA1500,4500;EW1000,200,250;")
        theirs = output("hp2xx -q -m pbm -d 100 -t -f -", plot)
        theirs, ours = cropped(ink(Image.open(io.BytesIO(theirs)))), cropped(self.page(plot, "--dpi 100"))
        self.assert_near(ours[:588, :588], theirs[:588, :588], 3)

    def test_arcs_through_points_are_those_round_centres(self):
        plot = "IN;SP1;PU1000,1000;PD;%sPU2000,4000;PD;%sPU6000,2000;PD;%sPU5000,5000;PD;%sPU;"
        around = "AA2000,1000,-180;", "AA2000,5000,90;", "AA5000,2000,360;", "PA6000,6000;"
        through = "AT2000,2000,3000,1000;", "RT707.1,292.9,1000,1000;", "AT4000,2000,6000,2000;", "RT500,500,1000,1000;"
        pages = [self.page((plot % arcs).encode()) for arcs in (around, through)]
        self.assertTrue((pages[0] == pages[1]).all())

    def test_pens_have_their_colours_and_width(self):
        plot = b"IN;" + b"".join(b"SP%d;PU%d,0;PD%d,500;" % (n, 100 * n, 100 * n) for n in range(8))
        (page,) = self.pages(plot, "--raster rgb --dpi 1016 --size 72 72")
        self.assertEqual([page.getpixel((100 * n, 900)) for n in range(8)],
                         [(255, 255, 255), (0, 0, 0), (255, 0, 0), (0, 255, 0), (255, 255, 0),
                          (0, 0, 255), (255, 0, 255), (0, 255, 255)])
        self.assertIn(ink(page)[900, 50:150].sum(), (14, 15))
        (page,) = self.pages(plot, "--raster gray --dpi 1016 --size 72 72")
        self.assertEqual([page.getpixel((100 * n, 900)) for n in range(8)], [255] + 7 * [0])

    def test_lettering_shows_through_tints_and_patterns(self):
        raster = numpy.eye(8, dtype=int)
        fills = {b"": 0, b"FT10,25;": .25, b"RF2,8,8," + ",".join(map(str, raster.flat)).encode() + b";FT11,2;": 1 / 8,
                 b"TR0;FT10,25;": 1}
        pages = {fill: self.page(b"IN;SP1;SI1,1;PU500,500;LBROOM\3" + (b"PU0,0;" + fill + b"RR4000,2000;" if fill else b""),
                                 "--raster mono --dpi 600 --size 300 150") for fill in fills}
        text = pages[b""]
        for fill, share in fills.items():
            area = pages[fill][-1100:-50, 50:2300]
            if 0 < share < 1:
                self.assertEqual((text & ~pages[fill]).sum(), 0)
                self.assertAlmostEqual(area[:400].mean(), share, delta=.01)
            elif share:
                self.assertGreater((text & ~pages[fill]).sum(), 1000)


class Pictures(Printing):
    def test_come_back_dot_for_dot(self):
        dots = numpy.random.default_rng(1).random((100, 301)) < numpy.linspace(-0.5, 1.5, 301)
        dots[1::3] = dots[:-1:3]
        dots[:, 0] = True
        picture = b"P4 301 100\n" + numpy.packbits(dots, axis=1).tobytes()
        for dpi, writer in [(75, "pbmtolj"), (100, "pbmtolj -resolution 100 -packbits"),
                            (300, "pbmtolj -resolution 300 -delta"),
                            (600, "pbmtolj -resolution 600 -compress"), (60, "pbmtoepson -dpi=60"),
                            (180, "pbmtoescp2 -compress=0 -resolution=180"),
                            (360, "pbmtoescp2 -compress=1")]:
            with self.subTest(writer):
                page = self.page(output(writer, picture), f"--raster mono --dpi {dpi} --size 400 200")
                self.assertTrue(numpy.array_equal(cropped(page), dots))

    def test_run_length_rows_and_offsets(self):
        row = ESC + b"*b1m4W\x01\xff\x00\x81"
        page = self.page(RESET + ESC + b"*t300R" + row + ESC + b"*b2Y" + row + ESC + b"*b3m0W",
                         "--dpi 300 --size 72 144")
        self.assertEqual(numpy.packbits(cropped(page), axis=1).tobytes(),
                         b"\xff\xff\x81" + bytes(6) + b"\xff\xff\x81" * 2)


    def test_ink_printers_are_told_the_colour_with_the_rows(self):
        set_up = ESC + b"(G\1\0\1" + ESC + b"(U\1\0\x0a" + ESC + b"(V\2\0\x48\0"
        driver = b"\0\0\0" + ESC + b"\1@EJL 1284.4\n@EJL     \n" + ESC + b"@" + ESC + b"(R\x08\0\0REMOTE1"
        job = (driver + b"PM\2\0\0\0" + ESC + bytes(3) + set_up + ESC + b"i\2\1\1\2\0\4\0\xf9\xaa\r" +
               ESC + b"i\0\0\1\1\0\2\0\xff\x81\f" + ESC + b"@" + driver + b"LD\0\0" + ESC + bytes(3))
        older = (ESC + b"@" + set_up + ESC + b"r\2" + ESC + b".\1\x0a\x0a\4\x10\0\xf9\xaa\r" +
                 ESC + b"r\0" + ESC + b".\0\x0a\x0a\2\x08\0\xff\x81\f")
        (page,), (wanted,) = (self.pages(job, "--raster rgb --dpi 360 --size 72 72") for job in (job, older))
        self.assertEqual(len(page.getcolors()), 3)
        numpy.testing.assert_array_equal(page, wanted)


class Listings(Printing):
    def listing(self, bold, plain):
        return (b"H\r\n" * 70 + b"\tH" + bold + b"H" + plain + b"\tH\r\n" + b"H" * 90 + b"\r\n\f" +
                b"H\r\n\r\n")

    def test_pcl(self):
        job = RESET + ESC + b"&s0C" + self.listing(ESC + b"(s3B", ESC + b"(s0B") + RESET
        first, second, third = (cells(ink(page), 12, 20, 30, 63) for page in self.pages(job, "--dpi 120"))
        self.assertEqual(first, {line: {0} for line in range(60)})
        self.assertEqual([second[line] for line in range(9, 13)],
                         [{0}, {8, 9, 16}, set(range(80)), set(range(10))])
        self.assertEqual(third, {0: {0}})

    def test_pcl_in_every_symbol_set(self):
        def page(symbol_set, text, codec):
            lines = [text[at:at + 60] for at in range(0, len(text), 60)]
            return self.page(RESET + ESC + b"(" + symbol_set + "\r\n".join(lines).encode(codec), "--dpi 100")

        def characters(codec):
            codes = [code for code in range(33, 256) if code not in (127, 160, 173)]
            return {character for code in codes for character in bytes([code]).decode(codec, "ignore")}

        german = "".maketrans("[\\]{|}~@", "ÄÖÜäöüß§")
        for symbol_set, codec, known, known_codec in [
                (b"0N", "latin1", b"19U", "cp1252"), (b"9U", "cp1252", b"19U", "cp1252"),
                (b"9N", "iso8859-15", b"19U", "cp1252"), (b"8U", "hp-roman8", b"19U", "cp1252"),
                (b"10U", "cp437", b"19U", "cp1252"), (b"12U", "cp850", b"19U", "cp1252"),
                (b"13U", "cp858", b"19U", "cp1252"), (b"5T", "cp1254", b"19U", "cp1252"),
                (b"5N", "iso8859-9", b"5T", "cp1254"), (b"9E", "cp1250", b"19U", "cp1252"),
                (b"2N", "iso8859-2", b"9E", "cp1250"), (b"17U", "cp852", b"9E", "cp1250"),
                (b"10N", "iso8859-5", b"9R", "cp1251"), (b"3R", "cp866", b"9R", "cp1251"),
                (b"12N", "iso8859-7", b"9G", "cp1253"), (b"19L", "cp1257", b"9E", "cp1250"),
                (b"4N", "iso8859-4", b"19L", "cp1257"), (b"6N", "iso8859-10", b"0N", "latin1"),
                (b"9T", "cp857", b"5T", "cp1254"), (b"26U", "cp775", b"19L", "cp1257")]:
            with self.subTest(symbol_set):
                text = "".join(sorted(characters(codec) & characters(known_codec)))
                self.assertGreater(len(text), 120)
                numpy.testing.assert_array_equal(page(symbol_set, text, codec), page(known, text, known_codec))
        seven_bits = "M}ller [\\]{|}~@"
        numpy.testing.assert_array_equal(page(b"1G", seven_bits, "ascii"),
                                         page(b"0N", seven_bits.translate(german), "latin1"))
        numpy.testing.assert_array_equal(page(b"7J", "¢¥¦©½ÁÂÃÄÇÈÉ", "latin1"), page(b"0N", "§©®¢¬±×÷°¼½¾", "latin1"))

    def test_escp(self):
        job = ESC + b"@" + self.listing(ESC + b"E", ESC + b"F").replace(b"\r", b"")
        first, second, third = (cells(ink(page), 12, 20) for page in self.pages(job, "--dpi 120"))
        self.assertEqual(first, {line: {0} for line in range(66)})
        self.assertEqual([second[line] for line in range(3, 7)],
                         [{0}, {8, 9, 16}, set(range(85)), set(range(5))])
        self.assertEqual(third, {0: {0}})

    def test_escp_forms_that_are_longer_than_the_paper_begin_at_its_top(self):
        form = b"a form of twelve inches" + b"\r\n" * 72
        first, *others = self.pages(ESC + b"@" + ESC + b"C\x48" + 4 * form, "--dpi 60")
        self.assertEqual(others, 3 * [first])

    def test_a_long_one_takes_no_more_memory_than_a_short_one(self):
        def used(pages):
            self.pages(b"<< /EndPage { exch pop vmstatus pop = pop 2 ne } >> setpagedevice "
                       b"currentfile /PCLDecode filter cvx exec\n" + (b"some words\r\n" * 50 + b"\f") * pages,
                       "--discard --dpi 10")
            return max(map(int, self.said.split()))
        self.assertLess(used(30) - used(3), 5000)


class TrueType(Printing):
    FOLDER, FILE = "/usr/share/fonts/truetype/liberation", "LiberationSans-Regular.ttf"

    def soft_font(self, number, header_format, text):
        """As drivers send it: tables without the outlines, then each glyph, under codes from 33 on."""
        data = pathlib.Path(self.FOLDER, self.FILE).read_bytes()
        count, = struct.unpack_from(">H", data, 4)
        tables = {tag: data[offset:offset + size] for tag, _, offset, size in
                  struct.iter_unpack(">4sIII", data[12:12 + 16 * count])}
        sent = [(tag, tables.get(tag, b"")) for tag in
                (b"cvt ", b"fpgm", b"gdir", b"head", b"hhea", b"hmtx", b"maxp", b"prep")]
        directory, body = struct.pack(">IHHHH", 0x10000, len(sent), 0, 0, 0), b""
        for tag, table in sent:
            directory += struct.pack(">4sIII", tag, 0, 12 + 16 * len(sent) + len(body), len(table))
            body += table + bytes(-len(table) % 4)
        descriptor = bytearray(72)
        struct.pack_into(">HBB", descriptor, 0, 72, header_format, 2)
        struct.pack_into(">BHH", descriptor, 13, 1, 14, 569)  # proportional, Latin 1, the width of a space
        struct.pack_into(">HHHB", descriptor, 64, 2048, 0, 0, 1)
        head = ">2sI" if header_format == 16 else ">2sH"
        header = bytes(descriptor) + b"".join(struct.pack(head, name, len(segment)) + segment for name, segment in
                                              [(b"PA", bytes(10)), (b"GT", directory + body), (b"\xff\xff", b"")])
        job = ESC + b"*c%dD" % number + ESC + b")s%dW" % (len(header) + 2) + header + bytes(2)
        for glyph in range(200):  # some are only parts of others
            first, end = (2 * at for at in struct.unpack_from(">HH", tables[b"loca"], 2 * glyph))
            outline = struct.pack(">HH", end - first + 4, glyph) + tables[b"glyf"][first:end] + bytes(2)
            job += ESC + b"*c%dE" % (33 + text.index(glyph) if glyph in text else 65535)
            job += ESC + b"(s%dW" % (len(outline) + 4) + b"\x0f\0\2\x0f" + outline
        return job

    def test_is_downloaded_and_printed(self):
        wanted = self.page("(%fonts%) devmount pop (%fonts%) << /DeviceType 0 /Enable true /Searchable false "
                           f"/Prefix ({self.FOLDER}) >> setdevparams (%fonts%{self.FILE}) (r) file "
                           "/DecodeTrueType filter cvx exec /LiberationSans findfont "
                           "24 scalefont setfont 90 684 moveto /R glyphshow /adieresis glyphshow /d glyphshow "
                           "/LiberationSans findfont 9 scalefont setfont 90 612 moveto /d glyphshow showpage".encode(),
                           "--raster mono --dpi 300")
        for header_format in (15, 16):
            with self.subTest(header_format):
                text = [53, 164, 71]
                job = (RESET + self.soft_font(7, header_format, text) + self.soft_font(8, header_format, text[::-1]) +
                       b"^(7X^(s24V^*p300x300Y!\"#^)8X^)s1p9V^*p300x600Y\x0e!".replace(b"^", ESC) + RESET)
                numpy.testing.assert_array_equal(self.page(job, "--raster mono --dpi 300"), wanted)


class Jobs(Printing):
    def test_first_bytes_and_blank_pages(self):
        leave = ESC + b"%-12345X"
        for job, count in [(b"BP;PD9,9;PG;PG;SP0;PD99,99;", 1), (b"DF;PU-900,-900;PD-800,-800;", 0),
                           (ESC + b".(;PD9,9;AF;PD9,9;", 2), (b";IN;SP1;PD9,9;", 1), (b"IN SP1;PD9,9;", 1),
                           (b"INSP4PD9,9;", 1), (b"INPS9999,9999SP1;PD9,9;", 1), (b"INVS10;SP1;PD9,9;", 1), (b"IN\r\nSP1\r\nPD9,9", 1), (b"\r\nSP1;PD9,9;", 1), (b"PU;PD9,9;", 1),
                           (RESET + ESC + b"%0BPD9,9;PG;PD9,9;", 2), (ESC + b"%0Aa\f \r\n" + RESET, 1),
                           (leave + b"@PJL JOB\n@PJL enter language = pcl\r\na" + leave + b"b", 2),
                           (leave + b"@PJL SET DUPLEX=ON\r\n" + RESET + b"a", 1),
                           (ESC + b"&l1Oa\f", 1), (ESC + b"(s16.66Ha\f", 1), (ESC + b"(8Ua\f", 1),
                           (ESC + b"*b0M" + ESC + b"*b1W1\f", 1), (ESC + b"*\0\1\0b\f", 1),
                           (ESC + b"(U\1\0\x0aa\f", 1),
                           (ESC + b"\1@EJL 1284.4\n@EJL  \n%!\nshowpage showpage", 2),
                           (RESET + ESC + b"*b2W\0\0", 0), (ESC + b"@a\f\f \n", 2),
                           (ESC + b"K\2\0\0\0", 0)]:
            with self.subTest(job):
                self.assertEqual(len(self.pages(job)), count)
        self.pages(leave + b"@PJL ENTER LANGUAGE=PCLXL\n", error="undefined")

    def test_pages_before_a_fault_are_printed(self):
        for job in [b"IN;PD9,9;PG;PD9,9;Pa", RESET + b"a\fb" + ESC + b"*b9W1", ESC + b"@a\fb" + ESC + b"K\7\0"]:
            with self.subTest(job):
                self.assertEqual(len(self.pages(job, error="ioerror")), 1)

    def test_paper_and_copies(self):
        pages = self.pages(RESET + ESC + b"&l26Aa" + RESET + b"b")
        self.assertEqual([page.size for page in pages], [(595, 842), (612, 792)])
        self.pages(b"<< /StartRender << /tell { #copies = } >> >> setpagedevice "
                   b"currentfile /PCLDecode filter cvx exec\na" + ESC + b"&l3X\fb" + RESET + b"c")
        self.assertEqual(self.said.split(), ["3", "3", "1"])

    def test_fonts_that_machines_read(self):
        """A bank's reader takes no Courier. What printers have themselves comes in its like."""
        usual = ESC + b"(s0p4099Ta" + ESC + b"(s0p4102Ta" + ESC + b"(s1p4148Ta" + ESC + b"(s0p4148Ta" + ESC + b"(s1p999Ta" + ESC + b"(s0p1Ta" + ESC + b"(s1p24703Ta"
        self.pages(RESET + usual)
        self.assertEqual(self.said, "")
        self.pages(RESET + ESC + b"(1Oa" + ESC + b"(0Oa" + ESC + b"(8U" + ESC + b"(s1p24670Ta" + ESC + b"(s0p104Ta" + usual)
        self.assertEqual(re.findall(r"Font (\S+) not found", self.said), ["OCR-B", "OCR-A", "Typeface24670"])
        self.pages(RESET + ESC + b"&f7y2x2X" + ESC + b"(9Xa")
        self.assertIn("Form 7 is not loaded ]%%\n%%[ Warning: Font SoftFont9 not found", self.said)

    def test_letters_that_fail_before_they_are_read(self):
        """Each fails once, and not for ever."""
        fault = (b"%!\ntrue 0 startjob pop currentglobal true setglobal /TsnPCL dup /ProcSet findresource dup length dict copy "
                 b"dup /BEGIN { 1 (a) add } put /ProcSet defineresource pop setglobal\n\4")
        self.pages(fault + RESET + b"One\f" + RESET + b"Two\f" + RESET, error="typecheck")
        self.assertLess(self.said.count("typecheck"), 4)

    def test_macros_nest_two_deep(self):
        job = RESET + ESC + b"&f0XH" + ESC + b"&f2x1x2X"
        self.assertEqual(cells(self.page(job, "--dpi 120"), 12, 20, 30, 63), {0: {0, 1, 2}})

    def test_two_ways_to_the_same_page(self):
        """An escape is written as a caret."""
        picture = "^*b1W\xff^*b1W\x81"
        pattern = "^*c5G^*c16W\0\0\1\0\0\x08\0\x08" + "\xf0" * 4 + "\x0f" * 4
        for one, other in [
                ("A\tB\bC\r\n^&a5LD^=E\nF", "A^&a8CB^&a8CC^&a0c+1R^&a5CD^&a+.5RE^&a+1RF"),
                ("^&k3GAB\rCD\r.\fE", "AB^&a0c1RCD^&a0c2R.\f^&a0CE"),
                ("^&k18HAB^(s12HC^*p900x99YD", "A^&a1.5CB^&a3C^(s12HC^&a2160h237.6VD"),
                ("^&u600D^*p600x90YA^&f0S\f^&f1SB", "^*p300x45YA\f^&a11C^*p45YB"),
                ("^(s3b1p14v4148TA^(0@B^(s0b0p12h3TC^)s3B\x0eD\x0fE", "^(s1p14v3b4148TAB^(3@^(s12HC^(s10h3BD^(s12h0BE"),
                # A picture without an end has it before text or a move.
                ("^*t150R^*r1A" + picture + "^*p300x300Y^*t75R^*r1A" + picture + "^*rB",
                 "^*t150R^*r1A" + picture + "^*rB^*p300x300Y^*t75R^*r1A" + picture + "^*rB"),
                ("^*t150R^*r1A^*b5m18W\0\0\1\xff\5\0\2\4\0\3\1\0\2\0\x81\3\0\0" + "^*b0m1W\x0f^*rB",
                 "^*t150R^*r1A" + "^*b1W\xff" * 3 + "^*b3Y" + "^*b1W\x81" * 2 + "^*b1W\x0f^*rB"),
                (pattern + "^*p304x300Y^*c16a9b5g4P", pattern + "^*v4T^*p304x300Y^*c16a9b5P"),
                # A font may have a character for a space.
                ("^(s1p14v4148T^*c7D^)s64W" + "\0" * 13 + "\1\1\x15\0\x28" + "\0" * 46 +
                 "^*c32E^(s18W\4\0\x0e\1" + "\0" * 7 + "\1\0\2\0\x50\xff\xff" + "^(7X^*p300x300Y  ",
                 "^*p300x300Y^*c1a2b0P^*p320x300Y^*c0P"),
                ("^&f1y0X^&a9L^(s3BA^&f1X^&f3XB\r\nC", "^&a9L^(s3BA^(s0B^&a0LB\r\n^&a0CC"),
                # Forms and fonts that have names.
                ("^&n2W\4A^&f0XForm A^&f1X^&n2W\4B^&f0XForm B^&f1X^&n2W\4A^&f3X\f^&n2W\4B^&f2X", "Form A\fForm B"),
                # Signs that office programs take for built in: an arrow, a cross, a disc and a box to tick.
                ("^(s1p24v31402T\xe8\xfbl^*p600x300Y\xa8", "^(14L^(s1p24v45T\xd48l^(579L^*p600x300Yo")]:
            with self.subTest(one):
                for page, wanted in zip(*(self.pages(("^E" + job + "^E").replace("^", "\x1b").encode("latin1"),
                                                     "--raster mono --dpi 300") for job in (one, other)), strict=True):
                    numpy.testing.assert_array_equal(page, wanted)

    def test_rules_have_as_many_dots_in_each_direction(self):
        for direction in 0, 90, 180, 270:
            job = RESET + ESC + b"&l26a0o0e0L" + ESC + b"*t300R" + ESC + b"&a%dP" % direction + ESC + b"*p300x400Y" + ESC + b"*c3a50b0P"
            dots = cropped(self.page(job, "--dpi 300"))
            self.assertEqual(sorted(dots.shape), [3, 50], direction)

    def test_directions_lie_as_turned_pages_do(self):
        def commands(*texts):
            return b"".join(ESC + text.encode() for text in texts)

        def block(x, y):
            return commands(f"*p{x}x{y}YName", "&d0D", "*p+50X", "&d@", "*c90a9b0P", "(s3BBold") + b"".join(
                commands(f"*p{x}x{y + 99 + mode * 20}Y", f"*r{mode}F", "*t150R", "*r1A", "*b4W") + b"1234" +
                commands("*b2W") + b"56" + commands("*rB") for mode in (0, 3))

        def page(job):
            return self.page(RESET + job, "--raster mono --dpi 300")

        plain = commands("(s0B", "*p900x900YPlain")
        for turns, x, y, more, begin, end in [(1, 60, 75, b"", b"", commands("&a0P")),
                                              (2, 0, 0, b"\r\nMargin", commands("&f0X"), commands("&f1X", "&f3X")),
                                              (3, 60, 75, b"", commands("&f0X"), commands("&f1X", "&f4X"))]:
            with self.subTest(turns):
                self.assert_near(
                    page(begin + commands(f"&a{90 * turns}P") + block(400 + x, 300 + y) + more + end + plain),
                    page(commands(f"&l{turns}O") + block(400, 300) + more) | page(plain), 1)

    def test_old_plotters_have_umlauts(self):
        """Their programs choose them by other commands than those for printers."""
        label = b"IN;SP1;%bPU500,500;LB[\\]{|}~\3;"
        wanted = self.page(label % b"SD1,39;")
        for choice in b"CS33;", b"CA33;SA;":
            numpy.testing.assert_array_equal(self.page(label % choice), wanted)

    def test_a_program_goes_on_behind_the_file(self):
        self.pages(b"1 2 (IN;PD9,2!,9,-;ZZ1,2) /HPGLDecode filter cvx exec (a) /ESCPDecode filter cvx exec "
                   b"(a) /PCLDecode filter cvx exec countdictstack pstack "
                   b"(*) { = } 20 string /Emulator resourceforall")
        self.assertEqual(sorted(self.said.split()), ["1", "2", "3", "ESCPDecode", "HPGLDecode", "PCLDecode"])


unittest.main()
