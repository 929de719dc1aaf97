"""Areas cut and joined: every edge is split where it meets another, and those between inside and outside remain.

Coordinates are rounded to a fine grid first, so that points which meet are equal.
"""
from collections import defaultdict
from collections.abc import Callable, Sequence

from ..svg.matrix import Point
from ..svg.path import Path
from .geometry import flattened

GRID = 128
MOST_EDGES = 2000
MOST_PIECES = 8000
"""More would take seconds; what is cut by such outlines isn't cut at all then."""

Spot = tuple[int, int]
Windings = tuple[int, int]
"""How often the first and the second area's outlines run around a place."""


class TooManyEdges(Exception):
    pass


def combined(first: Path, second: Path, inside: Callable[[int, int], bool]) -> Path:
    """The area of all places for which `inside` holds, given how often each path runs around them."""
    edges = _split_edges(_edges(first, 0) + _edges(second, 1))
    return _rings(_boundary(edges, inside))


def intersection(drawn: Path, seen: Path) -> Path:
    """The part of a drawn area, in which inner outlines cut holes, that lies within another."""
    return combined(drawn, seen, lambda a, b: bool(a & 1 and b))


def simplified(path: Path) -> Path:
    """The area that a path encloses by the "nonzero" rule, as outlines that cross nowhere."""
    return combined(path, [], lambda a, _: a != 0)


def _edges(path: Path, owner: int) -> list[tuple[Spot, Spot, int]]:
    edges = []
    for chain in flattened(path, 0.05):
        spots = [(round(x * GRID), round(y * GRID)) for x, y in chain]
        edges.extend((a, b, owner) for a, b in zip(spots, spots[1:] + spots[:1]) if a != b)
    if len(edges) > MOST_EDGES:
        raise TooManyEdges
    return edges


def _split_edges(edges: Sequence[tuple[Spot, Spot, int]]) -> dict[tuple[Spot, Spot], Windings]:
    """Pieces that meet only at their ends, each from left to right with the net number of times it is walked."""
    ordered = sorted(edges, key=lambda edge: min(edge[0][0], edge[1][0]))
    cuts: list[list[Spot]] = [[] for _ in ordered]
    crossings = 0
    active: list[int] = []
    for i, (a, b, _) in enumerate(ordered):
        left, top, bottom = min(a[0], b[0]), min(a[1], b[1]), max(a[1], b[1])
        active = [j for j in active if max(ordered[j][0][0], ordered[j][1][0]) >= left]
        for j in active:
            c, d, _ = ordered[j]
            if max(c[1], d[1]) >= top and min(c[1], d[1]) <= bottom:
                for spot in _meeting(a, b, c, d):
                    cuts[i].append(spot)
                    cuts[j].append(spot)
                    crossings += 1
        if crossings > MOST_PIECES:
            raise TooManyEdges
        active.append(i)
    pieces: dict[tuple[Spot, Spot], list[int]] = defaultdict(lambda: [0, 0])
    for (a, b, owner), spots in zip(ordered, cuts):
        along = sorted({a, b, *spots}, key=lambda s: (s[0] - a[0]) * (b[0] - a[0]) + (s[1] - a[1]) * (b[1] - a[1]))
        for start, end in zip(along, along[1:]):
            if start < end:
                pieces[start, end][owner] += 1
            else:
                pieces[end, start][owner] -= 1
    return {piece: (first, second) for piece, (first, second) in pieces.items() if first or second}


def _meeting(a: Spot, b: Spot, c: Spot, d: Spot) -> list[Spot]:
    """Where two edges cross or touch."""
    abx, aby, cdx, cdy = b[0] - a[0], b[1] - a[1], d[0] - c[0], d[1] - c[1]
    across = abx * cdy - aby * cdx
    acx, acy = c[0] - a[0], c[1] - a[1]
    if across == 0:
        if abx * acy != aby * acx:
            return []
        return [spot for spot in (c, d) if _between(a, b, spot)] + [spot for spot in (a, b) if _between(c, d, spot)]
    t, u = (acx * cdy - acy * cdx) / across, (acx * aby - acy * abx) / across
    if not (0 <= t <= 1 and 0 <= u <= 1):
        return []
    return [(round(a[0] + t * abx), round(a[1] + t * aby))]


def _between(a: Spot, b: Spot, spot: Spot) -> bool:
    return min(a[0], b[0]) <= spot[0] <= max(a[0], b[0]) and min(a[1], b[1]) <= spot[1] <= max(a[1], b[1])


def _boundary(pieces: dict[tuple[Spot, Spot], Windings], inside: Callable[[int, int], bool]) -> list[tuple[Spot, Spot]]:
    """The pieces with the inside on one side only."""
    if not pieces:
        return []
    left = min(piece[0][0] for piece in pieces)
    width = max(1, (max(piece[1][0] for piece in pieces) - left) // 100 + 1)
    columns: dict[int, list[tuple[Spot, Spot, Windings]]] = defaultdict(list)
    for (a, b), windings in pieces.items():
        if a[0] != b[0]:
            for column in range((a[0] - left) // width, (b[0] - left) // width + 1):
                columns[column].append((a, b, windings))
    boundary = []
    for (a, b), (first, second) in pieces.items():
        # Looks up from the middle of the piece, or from just to the right of an upright one.
        x, y = (a[0] + b[0]) / 2 + (1e-3 if a[0] == b[0] else 0.0), (a[1] + b[1]) / 2
        above = [0, 0]
        for c, d, windings in columns[int((x - left) // width)]:
            if c[0] < x <= d[0] and (c, d) != (a, b):
                if c[1] + (d[1] - c[1]) * (x - c[0]) / (d[0] - c[0]) < y:
                    above[0] += windings[0]
                    above[1] += windings[1]
        here = inside(*above)
        # The other side of a piece differs by the piece itself.
        if here != inside(above[0] + first, above[1] + second):
            boundary.append((a, b))
    return boundary


def _rings(boundary: list[tuple[Spot, Spot]]) -> Path:
    """Closed outlines through all pieces; inner ones cut holes by the even-odd rule."""
    neighbours: dict[Spot, list[Spot]] = defaultdict(list)
    for a, b in boundary:
        neighbours[a].append(b)
        neighbours[b].append(a)
    path: Path = []
    for start in list(neighbours):
        while neighbours[start]:
            ring = [start]
            here = start
            while neighbours[here]:
                following = neighbours[here].pop()
                neighbours[following].remove(here)
                here = following
                if here == start:
                    break
                ring.append(here)
            points = _without_needless(ring)
            if here == start and len(points) > 2:
                path.append(("M", *points[0]))
                path.extend(("L", *point) for point in points[1:])
                path.append(("Z",))
    return path


def _without_needless(ring: list[Spot]) -> list[Point]:
    """Drops points on a straight line between their neighbours."""
    kept = []
    for i, (x, y) in enumerate(ring):
        (px, py), (nx, ny) = ring[i - 1], ring[(i + 1) % len(ring)]
        if (x - px) * (ny - y) != (y - py) * (nx - x):
            kept.append((x / GRID, y / GRID))
    return kept
