"""Basic shapes and paths as office shapes."""
from contextlib import suppress
from dataclasses import replace

from ..svg.matrix import Matrix
from ..svg.path import Path, transformed
from ..svg.style import Style
from .blur import blurred
from .clip import clipped_shape
from .context import Context
from .dashes import visible_pieces
from .fill import Fills
from .geometry import Box, Frame, frame, path_bounds, subpaths
from .items import Blur, Label, Preset, Shape, outline_shape
from .mask import faded_shape
from .outline import ELLIPSE, BasicShape
from .paint import Arrow, Paint, Stroke, Tiles
from .polygon import TooManyEdges, simplified

LINE = Preset("line")


def shapes(
    shape: BasicShape, here: Context, label: Label, fills: Fills, arrows: tuple[Arrow | None, Arrow | None]
) -> list[Shape]:
    """The office shapes that show an SVG one: a single one, unless its fill and its stroke need different outlines."""
    drawn = _drawn(shape, here, label, fills, arrows)
    if deviation := next((effect.deviation for effect in here.effects if isinstance(effect, Blur)), 0.0):
        drawn = [blurred(part, deviation) for part in drawn]
    if here.fade:
        drawn = [faded_shape(part, here.fade) for part in drawn]
    return [part for whole in drawn for part in clipped_shape(whole, here.seen)] if here.seen else drawn


def _drawn(
    shape: BasicShape, here: Context, label: Label, fills: Fills, arrows: tuple[Arrow | None, Arrow | None]
) -> list[Shape]:
    style, matrix = here.style, here.matrix
    path = transformed(shape.path, matrix)
    fill = None if _is_line(path) else fills.paint(style, "fill", shape.box, matrix, here.opacity)
    stroke = _stroke(style, shape.box, matrix, here.opacity, fills)
    pieces = visible_pieces(path, stroke.dashes, _dash_offset(here)) if stroke and stroke.dashes else None
    if pieces is not None:
        area = _placed(shape, path, here, label, fill, None) if fill else []
        return area + ([outline_shape(label, pieces, stroke=replace(stroke, dashes=()))] if pieces else [])
    if stroke and path[-1][0] != "Z" and len(subpaths(path)) == 1:
        stroke = replace(stroke, head=arrows[0], tail=arrows[1])
    return _placed(shape, path, here, label, fill, stroke) if fill or stroke else []


def _placed(
    shape: BasicShape, path: Path, here: Context, label: Label, fill: Paint | None, stroke: Stroke | None
) -> list[Shape]:
    """The shape in its place: a preset where office programs have it, else a free form."""
    if _is_line(path):
        return [Shape(label, _line_frame(*path[0][1:], *path[1][1:]), LINE, None, stroke, here.effects)]
    # SVG starts the dashes of an ellipse at three o'clock, office programs at nine.
    dashed_ellipse = stroke and stroke.dashes and shape.preset == ELLIPSE
    if shape.preset and here.matrix.keeps_right_angles and not dashed_ellipse:
        place = frame(shape.box, here.matrix)
        # Pictures would turn with the shape, though they show it as it lies on the page.
        if not isinstance(fill, Tiles) or place == Frame(place.box):
            return [Shape(label, place, shape.preset, fill, stroke, here.effects)]
    area = path
    if fill and here.style.get("fill-rule") != "evenodd" and _overlaps_itself(path):
        # Where outlines are too many to be joined, some holes may be wrong.
        with suppress(TooManyEdges):
            area = simplified(path)
    if area is path:
        return [outline_shape(label, path, fill=fill, stroke=stroke, effects=here.effects)]
    filled = [outline_shape(label, area, fill=fill, effects=here.effects)] if area else []
    return filled + ([outline_shape(label, path, stroke=stroke)] if stroke else [])


def _is_line(path: Path) -> bool:
    return len(path) == 2 and path[1][0] == "L"


def _line_frame(x1: float, y1: float, x2: float, y2: float) -> Frame:
    """A line runs from the top left to the bottom right of its frame, which is turned and mirrored for others."""
    box = Box(min(x1, x2), min(y1, y2), abs(x2 - x1), abs(y2 - y1))
    return Frame(box, 180.0 if x2 < x1 else 0.0, (x2 < x1) != (y2 < y1))


def _dash_offset(here: Context) -> float:
    return (here.style.length("stroke-dashoffset") or 0.0) * here.matrix.scale


def _stroke(style: Style, box: Box, matrix: Matrix, opacity: float, fills: Fills) -> Stroke | None:
    width = style.length("stroke-width")
    width = 1.0 if width is None else width
    paint = fills.paint(style, "stroke", box, matrix, opacity) if width > 0 else None
    if not paint:
        return None
    scale = 1.0 if style.get("vector-effect") == "non-scaling-stroke" else matrix.scale
    # With round caps, dashes of no length are dots.
    dashes = [max(abs(dash) * scale, 0.01) for dash in style.numbers("stroke-dasharray")]
    dashes *= 2 if len(dashes) % 2 else 1
    return Stroke(
        paint,
        width * scale,
        style.get("stroke-linecap", "butt"),
        style.get("stroke-linejoin", "miter"),
        style.length("stroke-miterlimit") or 4.0,
        tuple(dashes) if sum(dashes) > 0.1 else (),
    )


def _overlaps_itself(path: Path) -> bool:
    """Whether the two fill rules could differ: if outlines that run the same way overlap, or one crosses itself."""
    parts = subpaths(path)
    if len(parts) == 1:
        points = [segment[-2:] for segment in parts[0] if len(segment) > 1]
        return 5 <= len(points) <= 40 and len(parts[0]) == len(points) + (parts[0][-1][0] == "Z") and _crosses(points)
    boxes = [(path_bounds(part), _runs_clockwise(part)) for part in parts]
    return len(boxes) <= 200 and any(
        ways == other_ways and box.overlap(other)
        for i, (box, ways) in enumerate(boxes)
        for other, other_ways in boxes[:i]
    )


def _runs_clockwise(part: Path) -> bool:
    points = [segment[-2:] for segment in part if len(segment) > 1]
    return sum(a[0] * b[1] - b[0] * a[1] for a, b in zip(points, points[1:] + points[:1])) > 0


def _crosses(points: list) -> bool:
    edges = list(zip(points, points[1:] + points[:1]))

    def side(a, b, c) -> float:
        return (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0])

    return any(
        side(a, b, c) * side(a, b, d) < 0 and side(c, d, a) * side(c, d, b) < 0
        for i, (a, b) in enumerate(edges)
        for c, d in edges[:i]
    )
