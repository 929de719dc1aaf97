"""The outlines of the shapes that office programs know by name."""
import math
from collections.abc import Callable, Mapping
from typing import NamedTuple

from ..svg.path import Path, parse_path


class Measures(NamedTuple):
    width: float
    height: float
    handles: Mapping[str, float]
    """Where people have dragged the yellow handles, as shares of the shape."""

    @property
    def shorter(self) -> float:
        return min(self.width, self.height)

    def handle(self, default: float, name: str = "adj") -> float:
        return self.handles.get(name, self.handles.get("adj1", default) if name == "adj" else default)


def _polygon(*points: tuple[float, float]) -> str:
    return "M" + " L".join(f"{x:.5g} {y:.5g}" for x, y in points) + "Z"


def _shares(*points: tuple[float, float]) -> Callable[[Measures], str]:
    """A polygon that grows with its box."""
    return lambda m: _polygon(*((x * m.width, y * m.height) for x, y in points))


def _regular(corners: int, inner: float = 1.0) -> Callable[[Measures], str]:
    """With `inner` below 1 a star."""

    def outline(m: Measures) -> str:
        count = corners if inner == 1.0 else 2 * corners
        points = []
        for at in range(count):
            reach = inner if inner < 1.0 and at % 2 else 1.0
            angle = 2 * math.pi * at / count - math.pi / 2
            points.append((m.width / 2 * (1 + reach * math.cos(angle)), m.height / 2 * (1 + reach * math.sin(angle))))
        return _polygon(*points)

    return outline


def _rounded(*corners: bool, is_cut: bool = False) -> Callable[[Measures], str]:
    """A rectangle some of whose corners, clockwise from the top left, are round or cut off."""

    def outline(m: Measures) -> str:
        w, h = m.width, m.height
        radius = min(0.5, m.handle(0.16667)) * m.shorter
        a, b, c, d = (radius if corner else 0.0 for corner in corners)

        def turn(size: float, x: float, y: float) -> str:
            return f"L{x} {y}" if is_cut or not size else f"A{size} {size} 0 0 1 {x} {y}"

        return (
            f"M{a} 0 L{w - b} 0{turn(b, w, b)}L{w} {h - c}{turn(c, w - c, h)}L{d} {h}{turn(d, 0, h - d)}"
            f"L0 {a}{turn(a, a, 0)}Z"
        )

    return outline


def _ellipse(m: Measures) -> str:
    x, y = m.width / 2, m.height / 2
    return f"M0 {y}A{x} {y} 0 0 1 {m.width} {y}A{x} {y} 0 0 1 0 {y}Z"


def _arrow(m: Measures, length: float, breadth: float, is_double: bool = False) -> list[tuple[float, float]]:
    """An arrow to the right, in a box of this length."""
    head = min(length / (2 if is_double else 1), m.handle(0.5, "adj2") * min(length, breadth))
    shaft = breadth / 2 * (1 - min(1.0, m.handle(0.5, "adj1")))
    end = [(length - head, shaft), (length - head, 0), (length, breadth / 2), (length - head, breadth)]
    end.append((length - head, breadth - shaft))
    if not is_double:
        return [(0, shaft), *end, (0, breadth - shaft)]
    start = [(head, breadth - shaft), (head, breadth), (0, breadth / 2), (head, 0), (head, shaft)]
    return [*end, *start]


def _frame(m: Measures) -> str:
    w, h, edge = m.width, m.height, m.handle(0.125, "adj1") * m.shorter
    inner = _polygon((edge, edge), (edge, h - edge), (w - edge, h - edge), (w - edge, edge))
    return _polygon((0, 0), (w, 0), (w, h), (0, h)) + inner


def _donut(m: Measures) -> str:
    x, y, edge = m.width / 2, m.height / 2, m.handle(0.25) * m.shorter
    rx, ry = max(0.0, x - edge), max(0.0, y - edge)
    return _ellipse(m) + f"M{edge} {y}A{rx} {ry} 0 0 0 {m.width - edge} {y}A{rx} {ry} 0 0 0 {edge} {y}Z"


def _part_of_circle(kind: str, start: float, end: float) -> Callable[[Measures], str]:
    """A piece of cake, a segment or an open arc. Its handles are angles in degrees times 0.6."""

    def outline(m: Measures) -> str:
        first, last = (m.handle(angle * 0.6, name) / 0.6 for angle, name in ((start, "adj1"), (end, "adj2")))
        x, y = m.width / 2, m.height / 2
        places = [(x + x * math.cos(math.radians(a)), y + y * math.sin(math.radians(a))) for a in (first, last)]
        (x0, y0), (x1, y1) = places
        curve = f"M{x0} {y0}A{x} {y} 0 {int((last - first) % 360 > 180)} 1 {x1} {y1}"
        return curve + {"pie": f"L{x} {y}Z", "chord": "Z", "arc": ""}[kind]

    return outline


def _plus(m: Measures) -> str:
    w, h, edge = m.width, m.height, m.handle(0.25) * m.shorter
    xs, ys = (edge, w - edge), (edge, h - edge)
    return _polygon(
        (xs[0], 0), (xs[1], 0), (xs[1], ys[0]), (w, ys[0]), (w, ys[1]), (xs[1], ys[1]),
        (xs[1], h), (xs[0], h), (xs[0], ys[1]), (0, ys[1]), (0, ys[0]), (xs[0], ys[0]),
    )  # fmt: skip


def _parallelogram(m: Measures) -> str:
    w, h, edge = m.width, m.height, m.handle(0.25) * m.shorter
    return _polygon((edge, 0), (w, 0), (w - edge, h), (0, h))


def _trapezoid(m: Measures) -> str:
    w, h, edge = m.width, m.height, m.handle(0.25) * m.shorter
    return _polygon((edge, 0), (w - edge, 0), (w, h), (0, h))


def _pointed(is_notched: bool) -> Callable[[Measures], str]:
    def outline(m: Measures) -> str:
        w, h, point = m.width, m.height, m.handle(0.5) * m.shorter
        notch = [(point, h / 2)] if is_notched else []
        return _polygon((0, 0), (w - point, 0), (w, h / 2), (w - point, h), (0, h), *notch)

    return outline


def _hexagon(m: Measures) -> str:
    w, h, edge = m.width, m.height, m.handle(0.25) * m.shorter
    return _polygon((0, h / 2), (edge, 0), (w - edge, 0), (w, h / 2), (w - edge, h), (edge, h))


def _callout(m: Measures) -> str:
    w, h = m.width, m.height
    x, y = w * (0.5 + m.handle(-0.20833, "adj1")), h * (0.5 + m.handle(0.625, "adj2"))
    side = [(w * 0.42, h), (x, y), (w * 0.17, h)] if y > h else []
    return _polygon((0, 0), (w, 0), (w, h), *side, (0, h))


def _bent(m: Measures) -> str:
    x = m.width * m.handle(0.5)
    return f"M0 0L{x} 0L{x} {m.height}L{m.width} {m.height}"


def _curved(m: Measures) -> str:
    x = m.width * m.handle(0.5)
    return f"M0 0C{x} 0 {x} {m.height} {m.width} {m.height}"


def _sideways(points: list[tuple[float, float]]) -> list[tuple[float, float]]:
    return [(y, x) for x, y in points]


def _mirrored(points: list[tuple[float, float]], width: float) -> list[tuple[float, float]]:
    return [(width - x, y) for x, y in points]


_rectangle = _shares((0, 0), (1, 0), (1, 1), (0, 1))
_outlines: dict[str, Callable[[Measures], str]] = {
    "rect": _rectangle,
    "ellipse": _ellipse,
    "roundRect": _rounded(True, True, True, True),
    "round1Rect": _rounded(False, True, False, False),
    "round2SameRect": _rounded(True, True, False, False),
    "round2DiagRect": _rounded(True, False, True, False),
    "snip1Rect": _rounded(False, True, False, False, is_cut=True),
    "snip2SameRect": _rounded(True, True, False, False, is_cut=True),
    "snip2DiagRect": _rounded(False, True, False, True, is_cut=True),
    "octagon": _rounded(True, True, True, True, is_cut=True),
    "flowChartTerminator": lambda m: _rounded(True, True, True, True)(m._replace(handles={"adj": 0.5})),
    "triangle": lambda m: _polygon((0, m.height), (m.width * m.handle(0.5), 0), (m.width, m.height)),
    "rtTriangle": _shares((0, 0), (1, 1), (0, 1)),
    "diamond": _shares((0.5, 0), (1, 0.5), (0.5, 1), (0, 0.5)),
    "parallelogram": _parallelogram,
    "trapezoid": _trapezoid,
    "pentagon": _regular(5),
    "hexagon": _hexagon,
    "heptagon": _regular(7),
    "decagon": _regular(10),
    "dodecagon": _regular(12),
    "star4": _regular(4, 0.25),
    "star5": _regular(5, 0.38),
    "star6": _regular(6, 0.58),
    "star8": _regular(8, 0.75),
    "star12": _regular(12, 0.75),
    "star16": _regular(16, 0.75),
    "star24": _regular(24, 0.75),
    "star32": _regular(32, 0.75),
    "homePlate": _pointed(False),
    "chevron": _pointed(True),
    "plus": _plus,
    "mathPlus": lambda m: _plus(m._replace(handles={"adj": 0.38})),
    "frame": _frame,
    "halfFrame": _shares((0, 0), (1, 0), (0.67, 0.33), (0.33, 0.33), (0.33, 0.67), (0, 1)),
    "corner": _shares((0, 0), (0.5, 0), (0.5, 0.5), (1, 0.5), (1, 1), (0, 1)),
    "diagStripe": _shares((0.5, 0), (1, 0), (0, 1), (0, 0.5)),
    "donut": _donut,
    "pie": _part_of_circle("pie", 0, 270),
    "chord": _part_of_circle("chord", 45, 270),
    "arc": _part_of_circle("arc", 270, 0),
    "teardrop": lambda m: f"M{m.width} 0L{m.width} {m.height / 2}A{m.width / 2} {m.height / 2} 0 1 1 {m.width / 2} 0Z",
    "rightArrow": lambda m: _polygon(*_arrow(m, m.width, m.height)),
    "leftArrow": lambda m: _polygon(*_mirrored(_arrow(m, m.width, m.height), m.width)),
    "downArrow": lambda m: _polygon(*_sideways(_arrow(m, m.height, m.width))),
    "upArrow": lambda m: _polygon(*_sideways(_mirrored(_arrow(m, m.height, m.width), m.height))),
    "leftRightArrow": lambda m: _polygon(*_arrow(m, m.width, m.height, is_double=True)),
    "upDownArrow": lambda m: _polygon(*_sideways(_arrow(m, m.height, m.width, is_double=True))),
    "wedgeRectCallout": _callout,
    "wedgeRoundRectCallout": _callout,
    "line": lambda m: f"M0 0L{m.width} {m.height}",
    "bentConnector2": lambda m: f"M0 0L{m.width} 0L{m.width} {m.height}",
    "bentConnector3": _bent,
    "curvedConnector3": _curved,
}
_same = {
    **dict.fromkeys(("straightConnector1", "lineInv"), "line"),
    **dict.fromkeys(("flowChartDecision",), "diamond"),
    **dict.fromkeys(("flowChartInputOutput",), "parallelogram"),
    **dict.fromkeys(("flowChartPreparation",), "hexagon"),
    **dict.fromkeys(("flowChartAlternateProcess", "plaque"), "roundRect"),
    **dict.fromkeys(("cloud", "cloudCallout", "wedgeEllipseCallout", "flowChartConnector"), "ellipse"),
    **dict.fromkeys(("smileyFace", "sun"), "ellipse"),
    **dict.fromkeys(("bentConnector4", "bentConnector5"), "bentConnector3"),
    **dict.fromkeys(("curvedConnector2", "curvedConnector4", "curvedConnector5"), "curvedConnector3"),
    **dict.fromkeys(("notchedRightArrow", "stripedRightArrow"), "rightArrow"),
}
OPEN = frozenset(("line", "arc", "bentConnector2", "bentConnector3", "curvedConnector3"))
"""These have no inside that could be filled."""


def preset_path(name: str, measures: Measures) -> tuple[Path, bool]:
    """The outline within a box at the origin, and whether it is an open line. Rare shapes are drawn as rectangles."""
    name = _same.get(name, name)
    return parse_path(_outlines.get(name, _rectangle)(measures)), name in OPEN
