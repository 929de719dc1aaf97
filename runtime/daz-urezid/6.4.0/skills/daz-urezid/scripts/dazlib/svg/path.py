"""Path data as absolute lines and cubic curves."""
import math
import re
from collections.abc import Iterable, Sequence

from .length import FARTHEST, NUMBER, numbers
from .matrix import Matrix, Point
from .unreadable import UnreadablePage

Segment = tuple
"""("M", x, y), ("L", x, y), ("C", x1, y1, x2, y2, x, y) or ("Z",)."""
Path = list[Segment]

MAX_SEGMENTS = 50_000
"""More than any drawing needs, and as much as an office program still opens."""


_command = re.compile(r"([MmLlHhVvCcSsQqTtAaZz])([^MmLlHhVvCcSsQqTtAaZz]*)").finditer
_number = re.compile(NUMBER, re.ASCII)
_flag = re.compile("[01]")
_separator = re.compile(r"[\s,]*")
_stray = re.compile(r"[^\s,]").search
_arity = {"M": 2, "L": 2, "H": 1, "V": 1, "C": 6, "S": 4, "Q": 4, "T": 2, "A": 7, "Z": 0}


def parse_path(data: str | None) -> Path:
    """Reads path data up to its first fault, as browsers do."""
    path: Path = []
    x = y = start_x = start_y = 0.0
    control: Point | None = None
    previous = ""
    for found in _command(data or ""):
        letter, text = found[1], found[2]
        command, relative = letter.upper(), letter.islower()
        values, sound = _values(command, text)
        if not path and command != "M":
            break
        if command == "Z":
            if path[-1] != ("Z",):
                path.append(("Z",))
            x, y, previous = start_x, start_y, "Z"
            continue
        size = _arity[command]
        for at in range(0, len(values) - size + 1, size):
            given = values[at : at + size]
            dx, dy = (x, y) if relative else (0.0, 0.0)
            if previous == "Z" and command != "M":
                path.append(("M", x, y))
            if command == "M":
                x, y = given[0] + dx, given[1] + dy
                # Further points after a move are lines.
                path.append(("M" if at == 0 else "L", x, y))
                if at == 0:
                    start_x, start_y = x, y
            elif command in "LHV":
                if command == "H":
                    x = given[0] + dx
                elif command == "V":
                    y = given[0] + dy
                else:
                    x, y = given[0] + dx, given[1] + dy
                path.append(("L", x, y))
            elif command == "A":
                end_x, end_y = given[5] + dx, given[6] + dy
                path.extend(arc(x, y, *given[:5], end_x, end_y))
                x, y = end_x, end_y
            else:
                points = [value + (dx, dy)[i % 2] for i, value in enumerate(given)]
                if command in "ST":
                    # A smooth curve mirrors the last control point, if the curve before was of its kind.
                    mirrors = control and previous in ("CS" if command == "S" else "QT")
                    points = [2 * x - control[0], 2 * y - control[1], *points] if mirrors else [x, y, *points]
                if len(points) == 6:
                    control = points[2], points[3]
                    path.append(("C", *points))
                else:
                    control = points[0], points[1]
                    path.append(quadratic(x, y, *points))
                x, y = points[-2:]
            previous = command
            _refuse_excess(path)
        if not sound or len(values) % size or not values:
            break
    return path


def parse_points(text: str | None, is_closed: bool) -> Path:
    """The lines through a list of points."""
    places = numbers(text)
    path: Path = [("L" if i else "M", places[i], places[i + 1]) for i in range(0, len(places) - 1, 2)]
    _refuse_excess(path)
    return path + [("Z",)] if is_closed and path else path


def _refuse_excess(path: Path) -> None:
    if len(path) > MAX_SEGMENTS:
        raise UnreadablePage(f"a path has more than {MAX_SEGMENTS} segments")


def _values(command: str, text: str) -> tuple[list[float], bool]:
    """The numbers behind a command, and whether nothing else stands among them."""
    if command == "A":
        values, sound = _arc_values(text)
    else:
        values = [float(number) for number in _number.findall(text)]
        sound = not _stray(_number.sub("", text))
    return [max(-FARTHEST, min(FARTHEST, value)) for value in values], sound


def _arc_values(text: str) -> tuple[list[float], bool]:
    """Like `_values`. The two flags of an arc may be written without anything behind them: "0 01.5.5"."""
    values: list[float] = []
    at = _separator.match(text).end()
    while at < len(text):
        found = (_flag if len(values) % 7 in (3, 4) else _number).match(text, at)
        if not found:
            return values, False
        values.append(float(found[0]))
        at = _separator.match(text, found.end()).end()
    return values, True


def quadratic(x: float, y: float, cx: float, cy: float, ex: float, ey: float) -> Segment:
    """The cubic curve that equals a quadratic one."""
    return ("C", x + (cx - x) * 2 / 3, y + (cy - y) * 2 / 3, ex + (cx - ex) * 2 / 3, ey + (cy - ey) * 2 / 3, ex, ey)


def arc(
    x1: float, y1: float, rx: float, ry: float, turn: float, large: float, sweep: float, x2: float, y2: float
) -> Path:
    """An elliptical arc as curves of at most a quarter turn each, after the appendix of the SVG standard."""
    if (x1, y1) == (x2, y2):
        return []
    rx, ry = abs(rx), abs(ry)
    if not rx or not ry:
        return [("L", x2, y2)]
    cos, sin = math.cos(math.radians(turn)), math.sin(math.radians(turn))
    dx, dy = (x1 - x2) / 2, (y1 - y2) / 2
    u, v = cos * dx + sin * dy, cos * dy - sin * dx
    reach = math.hypot(u / rx, v / ry)
    if reach > 1:
        rx, ry = rx * reach, ry * reach
    u, v = u / rx, v / ry
    spread = u * u + v * v
    offset = math.sqrt(max(0.0, 1 / spread - 1)) * (-1 if bool(large) == bool(sweep) else 1)
    cu, cv = offset * v, -offset * u
    first = math.atan2(v - cv, u - cu)
    swept = math.atan2(-v - cv, -u - cu) - first
    if sweep and swept < 0:
        swept += 2 * math.pi
    if not sweep and swept > 0:
        swept -= 2 * math.pi
    center_x = cos * cu * rx - sin * cv * ry + (x1 + x2) / 2
    center_y = sin * cu * rx + cos * cv * ry + (y1 + y2) / 2
    circle = Matrix(cos * rx, sin * rx, -sin * ry, cos * ry, center_x, center_y)
    curves = [("C", *_flat(circle, curve)) for curve in _quarters(first, swept)]
    curves[-1] = (*curves[-1][:5], x2, y2)
    return curves


def _quarters(first: float, swept: float) -> Iterable[Sequence[Point]]:
    count = max(1, math.ceil(abs(swept) / (math.pi / 2) - 1e-9))
    step = swept / count
    handle = 4 / 3 * math.tan(step / 4)
    for i in range(count):
        a, b = first + i * step, first + (i + 1) * step
        ca, sa, cb, sb = math.cos(a), math.sin(a), math.cos(b), math.sin(b)
        yield (ca - handle * sa, sa + handle * ca), (cb + handle * sb, sb - handle * cb), (cb, sb)


def _flat(matrix: Matrix, points: Sequence[Point]) -> list[float]:
    return [value for point in points for value in matrix.apply(*point)]


def transformed(path: Path, matrix: Matrix) -> Path:
    a, b, c, d, e, f = matrix
    result = []
    for segment in path:
        if len(segment) == 3:
            kind, x, y = segment
            result.append((kind, a * x + c * y + e, b * x + d * y + f))
        elif len(segment) == 7:
            _, p, q, r, s, x, y = segment
            result.append(
                (
                    "C",
                    a * p + c * q + e,
                    b * p + d * q + f,
                    a * r + c * s + e,
                    b * r + d * s + f,
                    a * x + c * y + e,
                    b * x + d * y + f,
                )
            )
        else:
            result.append(segment)
    return result
