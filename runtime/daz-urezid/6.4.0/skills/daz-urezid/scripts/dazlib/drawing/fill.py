"""What `fill` and `stroke` paint on a shape."""
import math
import re
from collections.abc import Callable

from ..svg.color import BLACK, TRANSPARENT
from ..svg.document import Document, Element, local_name, view_box
from ..svg.length import length
from ..svg.matrix import IDENTITY, Matrix, parse_transform, scaling, translation
from ..svg.style import Style
from .geometry import Box, box_around, frame
from .gradient import gradient_paint
from .items import Item, Shape, leaves
from .paint import Paint, Pattern, Tiles, faded, main_color
from .raster import MOST_PIXELS, SHARPNESS, png_size, rasterized, tiled
from .view import fitted, unit_box

PRESETS = frozenset(
    """pct5 pct10 pct20 pct25 pct30 pct40 pct50 pct60 pct70 pct75 pct80 pct90 horz vert ltHorz ltVert dkHorz
    dkVert narHorz narVert dashHorz dashVert cross dnDiag upDiag ltDnDiag ltUpDiag dkDnDiag dkUpDiag wdDnDiag
    wdUpDiag dashDnDiag dashUpDiag diagCross smCheck lgCheck smGrid lgGrid dotGrid smConfetti lgConfetti
    horzBrick diagBrick solidDmnd openDmnd dotDmnd plaid sphere weave divot shingle wave trellis zigZag""".split()
)
_url = re.compile(r"""\s*url\([^)]*\)\s*(.*)""")


class Fills:
    def __init__(self, document: Document, draw: Callable[[Element, Matrix], list[Item]]) -> None:
        self._document, self._draw = document, draw

    def paint(self, style: Style, name: str, box: Box, matrix: Matrix, opacity: float) -> Paint | None:
        """The paint of `fill` or `stroke` on a shape with the local bounding box `box`; None when there is none."""
        written = (style.get(name) or ("#000000" if name == "fill" else "none")).strip()
        if written.startswith("context-"):
            taken_over = style.child({name: style.get(f"--{written}", "none")})
            return self.paint(taken_over, name, box, matrix, opacity)
        opacity *= style.share(f"{name}-opacity")
        if written == "none" or opacity <= 0:
            return None
        found: Paint | None
        if fallback := _url.match(written):
            found = self._from_server(written, box, matrix, fallback[1])
        else:
            found = style.color(name)
        if found is None or found == TRANSPARENT:
            return None
        return faded(found, opacity)

    def _from_server(self, written: str, box: Box, matrix: Matrix, fallback: str) -> Paint | None:
        server = self._document.referenced(written)
        if server is None:
            return Style({}, {"fill": fallback}, 16.0).color("fill") if fallback and fallback != "none" else None
        if local_name(server) == "pattern":
            return self._pattern(server, box, matrix)
        return gradient_paint(self._document, server, box, matrix)

    def _pattern(self, element: Element, box: Box, matrix: Matrix) -> Paint | None:
        own = self._document.linked(element)
        source = element if len(element) or own is None else own
        relative = element.get("patternUnits", source.get("patternUnits")) != "userSpaceOnUse"
        units = unit_box(box) if relative else IDENTITY
        x, y, width, height = (
            length(element.get(name, source.get(name)), 1.0 if relative else whole) or 0.0
            for name, whole in (("x", box.width), ("y", box.height), ("width", box.width), ("height", box.height))
        )
        if width <= 0 or height <= 0:
            return None
        tile = Box(*units.apply(x, y), width * units.a, height * units.d)
        inner = translation(tile.x, tile.y)
        if window := view_box(source):
            inner = fitted(Box(*window), tile, source.get("preserveAspectRatio"))
        elif source.get("patternContentUnits") == "objectBoundingBox":
            inner = inner @ scaling(box.width, box.height)
        placed = matrix @ parse_transform(element.get("patternTransform", source.get("patternTransform")))
        # Drawn upright, in the size that it has on the page.
        size = scaling(math.hypot(placed.a, placed.b), math.hypot(placed.c, placed.d))
        drawn, tile = self._draw(source, size @ inner), frame(tile, size).box
        preset = element.get("data-pptx-pattern", source.get("data-pptx-pattern"))
        if preset in PRESETS:
            return _preset(preset, drawn, tile)
        to_page = placed @ scaling(1 / size.a, 1 / size.d) if size.a and size.d else placed
        return _tiles(drawn, tile, to_page, box_around(matrix.apply(*corner) for corner in box.corners))


def _preset(name: str, items: list[Item], tile: Box) -> Pattern:
    """The office pattern in the colours of the drawn one: its ground is what covers a whole tile."""
    colors = [
        (color, item.fill is not None and item.bounds.contains(tile, 0.5))
        for item in leaves(items)
        if isinstance(item, Shape)
        if (color := main_color(item.fill or item.stroke and item.stroke.paint))
    ]
    ground = next((color for color, covers in colors if covers), None)
    mark = next((color for color, covers in colors if not covers), BLACK)
    return Pattern(name, mark, ground or mark._replace(alpha=0.0))


def _tiles(items: list[Item], tile: Box, to_page: Matrix, target: Box) -> Tiles | None:
    """A picture of one tile, or of all that is seen of them on `target` when they don't lie upright."""
    back = to_page.inverse()
    if not back or not tile.width or not tile.height:
        return None
    upright = to_page.b == to_page.c == 0 and to_page.a > 0 and to_page.d > 0
    seen = frame(target, back).box
    if upright and seen.width and seen.height and tile.contains(seen, 0.01):
        return Tiles(rasterized(items, seen, _sharpness(seen)), target, repeated=False)
    picture = rasterized(items, tile, _sharpness(tile))
    if upright and min(tile.width, tile.height) >= 1 and _sharpness(tile) == SHARPNESS:
        return Tiles(picture, frame(tile, to_page).box, repeated=True)
    size = tuple(max(1, round(side * _sharpness(target))) for side in (target.width, target.height))
    from_pixels = translation(target.x, target.y) @ scaling(target.width / size[0], target.height / size[1])
    whole, high = png_size(picture)
    to_tile = scaling(whole / tile.width, high / tile.height) @ translation(-tile.x, -tile.y)
    laid = tiled(picture, size, to_tile @ back @ from_pixels)
    return Tiles(laid, target, repeated=False) if laid else None


def _sharpness(box: Box) -> float:
    """How many pixels a picture of `box` has for each pixel of the page."""
    return min(SHARPNESS, (MOST_PIXELS / max(1.0, box.width * box.height)) ** 0.5)
