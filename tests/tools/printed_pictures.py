"""For scripts that are called with RUNJOB CASE: pages of jobs, and how they compare with pictures."""
import os
import pathlib
import re
import subprocess
import sys
import tempfile

RUNJOB = os.path.abspath(sys.argv[1])
failures = []


def shell(command):
    return subprocess.run(command, shell=True, check=True, stdout=subprocess.PIPE).stdout


class Picture:
    """A PGM, PPM or PAM file of one byte a sample."""

    def __init__(self, data):
        head = (re.match(rb"P([56])\s(\d+)\s(\d+)\s255\s", data) or
                re.match(rb"P(7)\sWIDTH (\d+)\sHEIGHT (\d+)\s.*?ENDHDR\s", data, re.DOTALL))
        kind, self.width, self.height = map(int, head.groups())
        self.depth = {5: 1, 6: 3, 7: 4}[kind]
        self.samples = data[head.end():]

    def at(self, x, y):
        first = (y * self.width + x) * self.depth
        return self.samples[first:first + self.depth]


def read(command):
    return Picture(shell(command))


def printed(job, raster, size, dpi=72):
    pathlib.Path("job.ps").write_bytes(job)
    for old in pathlib.Path().glob("job-*"):
        old.unlink()
    subprocess.run([RUNJOB, "--raster", raster, "--dpi", str(dpi), "--size", *map(str, size),
                    "--auto-showpage", "job.ps"], check=True, stdout=subprocess.DEVNULL)
    return Picture(next(pathlib.Path().glob("job-1.*")).read_bytes())


def expect_same(what, got, wanted, tolerance=0):
    if (got.width, got.height) != (wanted.width, wanted.height) or any(
            abs(a - b) > tolerance for a, b in zip(got.samples, wanted.samples)):
        failures.append(what)


def expect_same_but_for_edges(what, got, wanted, tolerance, edge=255):
    """Each sample lies between those that the other picture has within a pixel of it, unless those
    differ by more than `edge`."""
    for y in range(1, wanted.height - 1):
        for x in range(1, wanted.width - 1):
            if got.at(x, y) == wanted.at(x, y):
                continue
            near = [wanted.at(x + i, y + k) for i in (-1, 0, 1) for k in (-1, 0, 1)]
            if any(max(others) - min(others) > edge for others in zip(*near)):
                continue
            if not all(min(others) - tolerance <= sample <= max(others) + tolerance
                       for sample, others in zip(got.at(x, y), zip(*near))):
                return failures.append(f"{what} at {x} {y}: {[*got.at(x, y)]}, not {[*map(list, near)]}")


def run_case(*steps):
    """In a folder of its own, or in KEEP_IN for a look at what has failed. Ends the script."""
    with tempfile.TemporaryDirectory() as folder:
        os.chdir(os.environ.get("KEEP_IN", folder))
        for step in steps:
            step()
    sys.exit("\n".join(failures) or 0)
