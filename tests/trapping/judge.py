"""Judges trapping by runjob's plates alone: moves each against the others, and looks for paper."""
import math
import pathlib
import subprocess
import sys

import numpy
from PIL import Image

sys.path.append(str(pathlib.Path(__file__).resolve().parent.parent / "tools"))
from printed_pictures import RUNJOB, Picture, failures

ALLOWED = 1.5  # pixels
PROCESS = ["Cyan", "Magenta", "Yellow", "Black"]


def pages_of(job, *options):
    """For each page its plates by their names; 255 is full ink."""
    pathlib.Path("job.ps").write_bytes(job if isinstance(job, bytes) else job.encode())
    for old in pathlib.Path().glob("job-*"):
        old.unlink()
    run = subprocess.run([RUNJOB, "--raster", "cmyk", *options, "job.ps"], stdout=subprocess.PIPE)
    if run.returncode != 0:
        raise RuntimeError(run.stdout.decode(errors="replace"))
    pages = {}
    for path in pathlib.Path().glob("job-*"):
        plates = pages.setdefault(int(path.stem.split("-")[1]), {})
        if path.suffix == ".pam":
            picture = Picture(path.read_bytes())
            samples = numpy.frombuffer(picture.samples, numpy.uint8)
            plates.update(zip(PROCESS, samples.reshape(picture.height, picture.width, 4).transpose(2, 0, 1)))
        else:
            plates[path.stem.split("-")[2]] = 255 - numpy.array(Image.open(path).convert("L"))
    return [pages[number] for number in sorted(pages)]


def moved(pixels, dx, dy):
    """What comes in from beyond the page is like its edge."""
    height, width = pixels.shape
    rows = numpy.clip(numpy.arange(height) - dy, 0, height - 1)
    return pixels[rows][:, numpy.clip(numpy.arange(width) - dx, 0, width - 1)]


def grown(pixels, radius):
    """By an ellipse of these half axes."""
    across, down = radius
    result, row, reached = pixels.copy(), pixels.copy(), 0
    for dy in range(int(down), -1, -1):
        while reached < int(across * math.sqrt(1 - (dy / down) ** 2)):
            reached += 1
            row |= moved(pixels, reached, 0) | moved(pixels, -reached, 0)
        result |= moved(row, 0, dy) | moved(row, 0, -dy)
    return result


def widened(width, by):
    return width[0] + by, width[1] + by


def colours_of(plates):
    """Colours are told apart by the inks that they have; paper is 0."""
    return sum((plates[name] > 0).astype(int) << i for i, name in enumerate(sorted(plates)))


def between_two(colours, width):
    """Where neither paper, nor a third colour, nor the end of the page is near."""
    colours = numpy.pad(colours[1:-1, 1:-1], 1)
    near = {colour: grown(colours == colour, widened(width, 2)) for colour in numpy.unique(colours)}
    return (sum(each.astype(int) for each in near.values()) == 2) & ~near.get(0, colours < 0)


def paper_shown(plates, shift):
    """When any plate moves this far in any direction. Threads of single pixels don't count."""
    steps = {(int(shift[0] * part * math.cos(k * math.pi / 8)), int(shift[1] * part * math.sin(k * math.pi / 8)))
             for k in range(16) for part in (0.5, 1)}
    shown = numpy.zeros(next(iter(plates.values())).shape, bool)
    for name, plate in plates.items():
        bare = ~numpy.any([other > 0 for key, other in plates.items() if key != name], axis=0)
        for step in steps if plate.any() else ():
            paper = bare & ~moved(plate > 0, *step)
            shown |= paper & moved(paper, 1, 0) & moved(paper, 0, 1) & moved(paper, 1, 1)
    return shown


def differing(one, other):
    return numpy.any([one[name] != other.get(name, 0) for name in one], axis=0)


def expect_none(what, pixels, but=0):
    if pixels.sum() > but:
        y, x = numpy.argwhere(pixels)[0]
        failures.append(f"{what}: {pixels.sum()} pixels from {x} {y} on")


def expect_changes_only_at_edges(what, plain, trapped, width):
    colours = colours_of(plain)
    edges = numpy.any([colours != moved(colours, *step) for step in ((1, 0), (-1, 0), (0, 1), (0, -1))], axis=0)
    # Those pixels are half of one from the edge themselves.
    expect_none(f"{what}, changed far from an edge",
                differing(trapped, plain) & ~grown(edges, widened(width, ALLOWED - 0.5)))


def expect_trapped(what, plain, trapped, width, share=1, specks=0):
    """`width`: in pixels, across and down. The plates may move by `share` of it. Shapes may be cut up, and `specks` pixels
    of paper show at parts that are too small for a trap."""
    counted = between_two(colours_of(plain), width)
    shift = [max(side * share - ALLOWED, 0) for side in width]
    if not (paper_shown(plain, width) & counted).any():
        failures.append(f"{what}: shows no paper untrapped")
    expect_none(f"{what}, paper shows", paper_shown(trapped, shift) & counted, but=specks)
    expect_changes_only_at_edges(what, plain, trapped, width)
