#!/usr/bin/python3
"""plates.py RUNJOB CHECK: other programs judge screened plates."""
import pathlib
import subprocess
import sys
import tempfile

import numpy

RUNJOB = sys.argv[1]
FOLDER = tempfile.TemporaryDirectory()
HERE = pathlib.Path(FOLDER.name)
ACCURATE = "<< /AccurateScreens true >> setsystemparams "


def run(job, *options):
    """What the job prints. Its pages are job-1.pbm, ..."""
    (HERE / "job.ps").write_text(job)
    line = [RUNJOB, "--out", HERE, *map(str, options), HERE / "job.ps"]
    return subprocess.run(line, check=True, capture_output=True, text=True).stdout


def shell(line):
    return subprocess.run(line, shell=True, cwd=HERE, check=True, capture_output=True).stdout


def ink_of(name):
    _, size, data = (HERE / name).read_bytes().split(b"\n", 2)
    width, height = map(int, size.split())
    return numpy.unpackbits(numpy.frombuffer(data, numpy.uint8).reshape(height, -1), axis=1)[:, :width]


def strongest_wave(ink, resolution):
    """Ruling and angle, y downwards. The peak's neighbours tell where it lies between two bins."""
    window = numpy.outer(numpy.hanning(ink.shape[0]), numpy.hanning(ink.shape[1]))
    power = numpy.abs(numpy.fft.fft2((ink - ink.mean()) * window))
    y, x = numpy.unravel_index(power.argmax(), power.shape)

    def cycles(place, line):
        before, peak, after = line[place - 1], line[place], line[(place + 1) % len(line)]
        exact = place + 2 * (after - before) / (before + 2 * peak + after)
        return (exact / len(line) + 0.5) % 1 - 0.5

    across, down = cycles(x, power[y]) * resolution[0], cycles(y, power[:, x]) * resolution[1]
    return numpy.hypot(across, down), numpy.degrees(numpy.arctan2(down, across))


def rulings():
    cases = [("", (2400, 2400), 150, 15), ("", (1200, 600), 60, 30)]
    cases += [(ACCURATE, (2400, 2400), 150, angle) for angle in (15, 75, 0, 45)]
    cases += [(ACCURATE, (2540, 2540), 175, 105), (ACCURATE, (2400, 1200), 133, 15),
              (ACCURATE + "<< /ScreenAngles [7.5 67.5 22.5 37.5] >> setsystemparams", (2400, 2400), 150, 37.5)]
    for parameters, resolution, ruling, angle in cases:
        said = run(f"""<< /HWResolution [{resolution[0]} {resolution[1]}] >> setpagedevice {parameters}
            << /HalftoneType 1 /Frequency {ruling} /Angle {angle} /SpotFunction /Round
               /ActualFrequency 0 /ActualAngle 0 >> dup sethalftone
            dup /ActualFrequency get = /ActualAngle get = .7 setgray clippath fill showpage""",
                   "--raster", "mono", "--size", 30, 30)
        told_ruling, told_angle = map(float, said.split())
        found_ruling, found_angle = strongest_wave(ink_of("job-1.pbm"), resolution)
        assert abs(found_ruling - told_ruling) < 0.01, (resolution, angle, found_ruling, told_ruling)
        assert abs((found_angle - told_angle + 45) % 90 - 45) < 0.004, (resolution, found_angle, told_angle)


def tones():
    # A patch for every tone, each larger than the screen's period of 48 pixels.
    run(ACCURATE + """<< /ScreenExtraGrays true >> setsystemparams 150 45 /Euclidean setscreen
        2.88 dup scale 0 1 1023 { dup 1023 div setgray 0 1 1 rectfill } for showpage""",
        "--raster", "mono", "--dpi", 2400, "--size", 1024 * 2.88, 1.44)
    patches = numpy.hsplit(numpy.roll(ink_of("job-1.pbm"), -24, 1), 2048)[::2]
    assert patches[0].all() and not patches[1023].any()
    for level in range(1, 1024):
        assert (patches[level] <= patches[level - 1]).all() and (patches[level] != patches[level - 1]).any(), level
        assert abs(1 - patches[level].mean() - level / 1023) < 0.001, level
    for screen, levels in ("150 15 /Round", 288), ("100 75 /EllipticalP", 500), ("60 45 /TDS-B", 1023):
        run(ACCURATE + screen + " setscreen [.03 .31 .5 .88] { setgray clippath fill showpage } forall",
            "--raster", "mono", "--dpi", 2400, "--size", 61.44, 61.44)
        for page, tone in enumerate((0.03, 0.31, 0.5, 0.88), 1):
            assert abs(float(shell(f"pamsumm -mean -brief job-{page}.pbm")) - tone) < 1 / levels, (screen, tone)


def thresholds():
    values = numpy.random.default_rng(1).integers(1, 256, (13, 37), numpy.uint8).tobytes()
    (HERE / "cell.pgm").write_bytes(b"P5 37 13 255\n" + values)
    job = f"""<< /HalftoneType 3 /Width 37 /Height 13 /Thresholds <{values.hex()}> >> sethalftone
        0 1 399 {{ dup 399 div setgray 2 div 0 .5 70 rectfill }} for
        .3 setgray /Times-Bold 40 selectfont 5 50 moveto (Plate) show
        .77 setgray 5 setlinewidth 150 50 40 0 360 arc stroke showpage"""
    for raster in "gray", "mono":
        run(job, "--raster", raster, "--dpi", 360, "--size", 200, 100)
    # 0 where the page is darker than the threshold.
    shell("pnmtile 1000 500 cell.pgm | pamarith -compare job-1.pgm - | pamtopnm -assume > compared.pgm")
    compared = numpy.frombuffer((HERE / "compared.pgm").read_bytes()[-500000:], numpy.uint8).reshape(500, 1000)
    assert ((compared == 0) == ink_of("job-1.pbm")).all()


def few_levels():
    job = """<< /ProcessColorModel /DeviceCMYK /InterleavingStyle %d >> setpagedevice
        (%%pagebuffer%%) << /MultiLevelBitsPerSample %d >> setdevparams
        .1 .37 .5 .93 setcmykcolor clippath fill showpage"""
    means = None
    for style, bits in [(3, bits) for bits in range(8, 0, -1)] + [(4, 2)]:
        pages = []
        for band_memory in 8192, 30:
            run(job % (style, bits), "--size", 400, 400, "--band-memory", band_memory)
            pages.append((HERE / "job-1.pam").read_bytes()[-640000:])
        assert pages[0] == pages[1]
        samples = numpy.frombuffer(pages[0], numpy.uint8).reshape(-1, 4)
        top = 2**bits - 1
        assert set(numpy.unique(samples)) <= {int(255 * level / top + 0.5) for level in range(top + 1)}
        means = samples[0] if means is None else means
        assert (abs(samples.mean(axis=0) - means) < 1).all(), (bits, samples.mean(axis=0))


def kept_screens():
    job = ACCURATE + "100 15 { mul .7 mul } setscreen .4 setgray clippath fill showpage"
    options = "--raster", "mono", "--dpi", 600, "--size", 50, 50, "--digest", "--screen-log"
    first, second = (run(job, *options, "--screen-cache", HERE / "kept") for _ in range(2))
    assert "Searching" in first and "About to" in first
    assert "Searching" not in second and "About to" not in second
    assert [line for line in first.splitlines() if line.startswith("job-1")][0] in second


def grains():
    # Inks that lie side by side as often as on each other keep their colour when a sheet is off register.
    run("""<< /ProcessColorModel /DeviceCMYK /Separations true /SeparationColorNames [/Teal /Pink] /ValuesPerComponent 2
               /SeparationOrder [/Teal /Pink /Cyan] >> setpagedevice 60 45 /TDS-B setscreen
        [/DeviceN [/Teal /Pink /Cyan] /DeviceCMYK { 0 }] setcolorspace .5 .5 .5 setcolor clippath fill showpage""",
        "--raster", "mono", "--dpi", 600, "--size", 60, 60)
    teal, pink, cyan = (numpy.frombuffer((HERE / f"job-1-{ink}.pgm").read_bytes()[-500 * 500:], numpy.uint8) == 0
                        for ink in ("Teal", "Pink", "Cyan"))
    for one, other in (teal, pink), (teal, cyan), (pink, cyan):
        assert abs((one & other).mean() - 0.25) < 0.02, (one & other).mean()


globals()[sys.argv[2]]()
