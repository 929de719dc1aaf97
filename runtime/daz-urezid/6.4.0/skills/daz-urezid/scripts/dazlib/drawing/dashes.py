"""Dashed lines, and when they are better drawn as separate pieces.

Office programs repeat a dash pattern from the start of a line and can't shift it. Rings that show a percentage are
drawn in SVG as one long dash; such patterns become the lines that are seen.
"""
import math
from collections.abc import Iterator, Sequence

from ..svg.matrix import Point
from ..svg.path import Path
from .geometry import subpaths

MOST_PIECES = 12


def visible_pieces(path: Path, dashes: Sequence[float], offset: float) -> Path | None:
    """The dashes themselves as open paths, if they are few; None when they are a pattern."""
    period = sum(dashes)
    parts = [_measured(part) for part in subpaths(path)]
    total = sum(length for _, length in parts)
    if not period or total / period * len(dashes) / 2 > MOST_PIECES:
        return None
    pieces: Path = []
    for curves, length in parts:
        for start, end in _dashes_along(length, dashes, offset):
            pieces.extend(_cut(curves, start, end))
    return pieces


def _dashes_along(length: float, dashes: Sequence[float], offset: float) -> Iterator[tuple[float, float]]:
    at, i = -(offset % sum(dashes)), 0
    while at < length:
        end = at + dashes[i % len(dashes)]
        if i % 2 == 0 and end > 0 and end > at:
            yield max(at, 0.0), min(end, length)
        at, i = end, i + 1


Curve = tuple[Point, Point, Point, Point]


def _measured(part: Path) -> tuple[list[tuple[Curve, float]], float]:
    """A subpath as cubic curves with their lengths."""
    curves: list[tuple[Curve, float]] = []
    start = here = part[0][1:]
    for segment in part[1:]:
        end = segment[-2:] if len(segment) > 1 else start
        if len(segment) == 7:
            curve = here, segment[1:3], segment[3:5], end
        else:
            # Handles at the thirds, so that a line is walked at an even pace.
            thirds = [(here[0] + (end[0] - here[0]) * k / 3, here[1] + (end[1] - here[1]) * k / 3) for k in (1, 2)]
            curve = here, *thirds, end
        points = [_point(curve, t / 16) for t in range(17)]
        curves.append((curve, sum(math.dist(a, b) for a, b in zip(points, points[1:]))))
        here = end
    return curves, sum(length for _, length in curves)


def _cut(curves: Sequence[tuple[Curve, float]], start: float, end: float) -> Path:
    """The stretch of a subpath between two distances from its beginning."""
    path: Path = []
    at = 0.0
    for curve, length in curves:
        first, last = max(start, at), min(end, at + length)
        if last > first and length:
            p, q, r, s = _stretch(curve, (first - at) / length, (last - at) / length)
            if not path:
                path.append(("M", *p))
            path.append(("C", *q, *r, *s))
        at += length
    return path


def _point(curve: Curve, t: float) -> Point:
    return _split(curve, t)[0][3]


def _stretch(curve: Curve, start: float, end: float) -> Curve:
    after = _split(curve, start)[1] if start > 0 else curve
    return _split(after, (end - start) / (1 - start))[0] if end < 1 else after


def _split(curve: Curve, t: float) -> tuple[Curve, Curve]:
    def between(p: Point, q: Point) -> Point:
        return p[0] + (q[0] - p[0]) * t, p[1] + (q[1] - p[1]) * t

    p, q, r, s = curve
    pq, qr, rs = between(p, q), between(q, r), between(r, s)
    left, right = between(pq, qr), between(qr, rs)
    middle = between(left, right)
    return (p, pq, left, middle), (middle, right, rs, s)
