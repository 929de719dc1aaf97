"""Markers at the points of a line: arrow heads where office programs have them, else shapes of their own."""
import math
from collections.abc import Iterator

from ..svg.document import Document, Element, local_name, view_box
from ..svg.length import length
from ..svg.matrix import Matrix, Point, rotation, scaling, translation
from ..svg.path import Path
from ..svg.style import ROOT_STYLE, Style
from .geometry import Box, path_bounds, subpaths
from .outline import basic_shape
from .paint import Arrow
from .view import fitted

PLACES = ("marker-start", "marker-mid", "marker-end")
SIMILAR = 96
"""An office arrow head has the colour of its line. Each channel of the marker's may differ by so much."""


class Marker:
    """One `marker` element as it is drawn on a line of a certain width."""

    def __init__(self, document: Document, element: Element, stroke_width: float, scale: float) -> None:
        self.element = element
        unit = scale if element.get("markerUnits") == "userSpaceOnUse" else stroke_width * scale
        self._width = (length(element.get("markerWidth"), 1.0) or 3.0) * unit
        self._height = (length(element.get("markerHeight"), 1.0) or 3.0) * unit
        window = view_box(element)
        self._scale = (
            fitted(Box(*window), Box(0, 0, self._width, self._height), element.get("preserveAspectRatio"))
            if (window)
            else scaling(unit, unit)
        )
        self._reference = self._scale.apply(length(element.get("refX")) or 0.0, length(element.get("refY")) or 0.0)
        self._document = document

    def placed(self, at: Point, direction: float, is_start: bool) -> Matrix:
        """The transform for the marker's contents at a point of the line."""
        orient = self.element.get("orient", "0")
        if orient.startswith("auto"):
            turn = direction + (180 if is_start and orient == "auto-start-reverse" else 0)
        else:
            turn = length(orient.removesuffix("deg")) or 0.0
        return translation(*at) @ rotation(turn) @ translation(-self._reference[0], -self._reference[1]) @ self._scale

    def arrow(self, line: Style) -> Arrow | None:
        """The office arrow head that looks like this marker and points along the line."""
        children = [child for child in self.element if isinstance(child.tag, str)]
        if len(children) != 1 or not self.element.get("orient", "").startswith("auto"):
            return None
        style = self._document.style(children[0], self._document.style(self.element))
        shape = basic_shape(children[0], style, Box(0, 0, self._width, self._height))
        if not shape:
            return None
        kind = _kind(children[0], shape.path, style)
        if not _similar(style, "stroke" if kind == "arrow" else "fill", line):
            return None
        bounds = path_bounds(shape.path)
        size = Arrow(kind or "", bounds.height * self._scale.d, bounds.width * self._scale.a)
        tip = self._scale.apply(bounds.right, 0)[0] - self._reference[0]
        centered = (
            kind == "oval" and abs(self._scale.apply(*bounds.center)[0] - self._reference[0]) < 0.25 * size.length
        )
        ends = kind != "oval" and abs(tip) <= 0.35 * size.length
        return size if kind and (centered or ends) else None


def context_paints(line: Style) -> Style:
    """What surrounds a marker's contents, which know their line as "context-fill" and "context-stroke"."""
    paints = {"fill": line.get("fill", "#000000"), "stroke": line.get("stroke", "none")}
    return ROOT_STYLE.child(
        {"color": line.get("color", "#000000")}
        | {f"--context-{name}": value for name, value in paints.items() if not value.startswith("context-")}
    )


def _similar(style: Style, name: str, line: Style) -> bool:
    """Whether what a marker's shape is painted with looks like the line."""
    if style.get(name, "").startswith("context-"):
        return True
    color = style.color(name)
    return max(abs(a - b) for a, b in zip(color.channels, line.color("stroke", color).channels)) <= SIMILAR


def _kind(element: Element, path: Path, style: Style) -> str | None:
    """Which arrow head a marker's only shape is: they point to the right."""
    if local_name(element) in ("circle", "ellipse"):
        return "oval"
    points = list(dict.fromkeys(segment[-2:] for segment in path if len(segment) == 3))
    if any(len(segment) == 7 for segment in path) or not 3 <= len(points) <= 4:
        return None
    filled = style.get("fill", "black") != "none"
    right, left = max(x for x, _ in points), min(x for x, _ in points)
    tips = [point for point in points if point[0] == right]
    if len(tips) != 1 or right == left:
        return None
    backs = [point for point in points if point[0] == left]
    if len(points) == 3:
        return None if len(backs) != 2 else "triangle" if filled else "arrow"
    if len(backs) == 2:
        return "stealth" if filled else None
    return "diamond" if filled and len(backs) == 1 else None


def vertices(path: Path) -> Iterator[tuple[str, Point, float]]:
    """Every point of a path that can carry a marker, with its place and the direction of the line there in degrees."""
    for part in subpaths(path):
        points, ways = [part[0][-2:]], []
        for segment in part[1:]:
            end = segment[-2:] if len(segment) > 1 else part[0][-2:]
            chain = (
                [points[-1], *(segment[i : i + 2] for i in range(1, len(segment), 2))]
                if len(segment) > 1
                else [points[-1], end]
            )
            steps = [(b[0] - a[0], b[1] - a[1]) for a, b in zip(chain, chain[1:]) if math.dist(a, b) > 1e-6]
            ways.append((steps[0], steps[-1]) if steps else ((1.0, 0.0), (1.0, 0.0)))
            points.append(end)
        for i, point in enumerate(points):
            before, after = ways[i - 1][1] if i else None, ways[i][0] if i < len(ways) else None
            place = PLACES[0] if before is None else PLACES[2] if after is None else PLACES[1]
            angles = [math.atan2(way[1], way[0]) for way in (before, after) if way]
            # Halfway between the two directions, the short way round.
            turn = (angles[-1] - angles[0] + math.pi) % (2 * math.pi) - math.pi
            yield place, point, math.degrees(angles[0] + turn / 2)
