"""Outlines that people have drawn themselves. Their points may be the results of formulas."""
import math
from collections.abc import Callable

from lxml.etree import _Element as Element

from ..reading.alternate import children
from ..reading.names import local, number
from ..svg.matrix import scaling
from ..svg.path import Path, arc, quadratic, transformed

FULL_TURN = 21_600_000
MOST_SEGMENTS = 20_000

_operations: dict[str, Callable[[float, float, float], float]] = {
    "*/": lambda x, y, z: x * y / z if z else 0.0,
    "+-": lambda x, y, z: x + y - z,
    "+/": lambda x, y, z: (x + y) / z if z else 0.0,
    "?:": lambda x, y, z: y if x > 0 else z,
    "abs": lambda x, y, z: abs(x),
    "at2": lambda x, y, z: math.degrees(math.atan2(y, x)) * 60000,
    "cat2": lambda x, y, z: x * math.cos(math.atan2(z, y)),
    "cos": lambda x, y, z: x * math.cos(math.radians(y / 60000)),
    "max": lambda x, y, z: max(x, y),
    "min": lambda x, y, z: min(x, y),
    "mod": lambda x, y, z: math.hypot(x, y, z),
    "pin": lambda x, y, z: max(x, min(y, z)),
    "sat2": lambda x, y, z: x * math.sin(math.atan2(z, y)),
    "sin": lambda x, y, z: x * math.sin(math.radians(y / 60000)),
    "sqrt": lambda x, y, z: math.sqrt(max(0.0, x)),
    "tan": lambda x, y, z: x * math.tan(math.radians(y / 60000)),
    "val": lambda x, y, z: x,
}


def custom_path(geometry: Element, width: float, height: float) -> Path:
    """From `a:custGeom`, within a box at the origin."""
    path: Path = []
    paths = next((part for part in children(geometry) if local(part) == "pathLst"), None)
    for part in children(paths) if paths is not None else ():
        inner = number(part.get("w")) or width, number(part.get("h")) or height
        pen = _Pen(_guides(geometry, *inner))
        for step in children(part):
            pen.follow(step)
            if len(path) + len(pen.path) > MOST_SEGMENTS:
                break
        path += transformed(pen.path, scaling(width / (inner[0] or 1.0), height / (inner[1] or 1.0)))
    return path


def _guides(geometry: Element, width: float, height: float) -> dict[str, float]:
    """The names that points may use, with their values."""
    known = {
        "l": 0.0, "t": 0.0, "r": width, "b": height, "w": width, "h": height, "hc": width / 2, "vc": height / 2,
        "ss": min(width, height), "ls": max(width, height), "cd2": FULL_TURN / 2, "cd4": FULL_TURN / 4,
        "cd8": FULL_TURN / 8, "3cd4": FULL_TURN * 3 / 4, "3cd8": FULL_TURN * 3 / 8,
    }  # fmt: skip
    parts = (2, 3, 4, 5, 6, 8)
    known |= {f"{side}d{part}": size / part for side, size in (("w", width), ("h", height)) for part in parts}
    for named in (part for part in children(geometry) if local(part) in ("avLst", "gdLst")):
        for guide in children(named):
            words = (guide.get("fmla") or "val 0").split()
            values = [_value(word, known) for word in words[1:4]] + [0.0] * 3
            try:
                known[guide.get("name", "")] = _operations.get(words[0], _operations["val"])(*values[:3])
            except (ArithmeticError, ValueError):
                known[guide.get("name", "")] = 0.0
    return known


def _value(word: str | None, known: dict[str, float]) -> float:
    return known[word] if word in known else number(word)


class _Pen:
    def __init__(self, known: dict[str, float]) -> None:
        self._known = known
        self._at = (0.0, 0.0)
        self.path: Path = []

    def follow(self, step: Element) -> None:
        points = [(_value(p.get("x"), self._known), _value(p.get("y"), self._known)) for p in children(step)]
        flat = [value for point in points for value in point]
        match local(step), len(points):
            case "moveTo", 1:
                self.path.append(("M", *flat))
            case "lnTo", 1:
                self.path.append(("L", *flat))
            case "cubicBezTo", 3:
                self.path.append(("C", *flat))
            case "quadBezTo", 2:
                self.path.append(quadratic(*self._at, *flat))
            case "arcTo", _:
                points = [self._arc(step)]
            case "close", _:
                self.path.append(("Z",))
        if points:
            self._at = points[-1]

    def _arc(self, step: Element) -> tuple[float, float]:
        rx, ry, start, swing = (_value(step.get(name), self._known) for name in ("wR", "hR", "stAng", "swAng"))
        first, last = (self._on_ellipse(angle, rx, ry) for angle in (start, start + swing))
        x, y = self._at
        end = x - rx * math.cos(first) + rx * math.cos(last), y - ry * math.sin(first) + ry * math.sin(last)
        if abs(swing) >= FULL_TURN - 1:
            middle = x - 2 * rx * math.cos(first), y - 2 * ry * math.sin(first)
            self.path += [*arc(x, y, rx, ry, 0, 0, swing > 0, *middle), *arc(*middle, rx, ry, 0, 0, swing > 0, x, y)]
            return x, y
        self.path += arc(x, y, rx, ry, 0, abs(swing) > FULL_TURN / 2, swing > 0, *end)
        return end

    @staticmethod
    def _on_ellipse(angle: float, rx: float, ry: float) -> float:
        """Where a ray of this angle meets the ellipse."""
        radians = math.radians(angle / 60000)
        return math.atan2(rx * math.sin(radians), ry * math.cos(radians)) if rx and ry else radians
