"""Small pictures of drawn shapes, for patterns that office programs can't draw themselves."""
import io
import math
from collections.abc import Sequence

from ..svg.color import WHITE, Color
from ..svg.matrix import Matrix, scaling, translation
from ..svg.path import Path, transformed
from .geometry import Box, flattened
from .items import Item, Picture, Shape, leaves
from .outline import drawn_path
from .paint import main_color

MOST_PIXELS = 4_000_000
SHARPNESS = 2.0
"""Pixels of a repeated tile for each pixel of the page."""
FARTHEST = 50_000.0
MOST_TILES = 100_000
SMOOTHING = 3
"""Shapes are drawn this many times larger first, so that their edges come out smooth."""


def rasterized(items: Sequence[Item], window: Box, sharpness: float) -> bytes:
    """A PNG of what the items show in `window`."""
    from PIL import Image

    width, height = max(1, round(window.width * sharpness)), max(1, round(window.height * sharpness))
    smoothing = SMOOTHING if width * height * SMOOTHING**2 <= 4 * MOST_PIXELS else 1
    size = width * smoothing, height * smoothing
    to_pixels = scaling(size[0] / window.width, size[1] / window.height) @ translation(-window.x, -window.y)
    # What is clear has the colour of the shapes too, or their edges would darken when the picture is scaled.
    first = next(
        (
            color
            for shape in leaves(list(items))
            if isinstance(shape, Shape)
            if (color := main_color(shape.fill or shape.stroke and shape.stroke.paint))
        ),
        WHITE,
    )
    picture = Image.new("RGBA", (width, height), (*first.channels, 0))
    for shape in leaves(list(items)):
        if isinstance(shape, Picture):
            _lay_picture(picture, shape, scaling(1 / smoothing, 1 / smoothing) @ to_pixels)
        if not isinstance(shape, Shape):
            continue
        path = drawn_path(shape)
        if color := main_color(shape.fill):
            _lay(picture, _mask(path, to_pixels, size, None), color)
        if shape.stroke and (color := main_color(shape.stroke.paint)):
            _lay(picture, _mask(path, to_pixels, size, shape.stroke.width * to_pixels.scale), color)
    buffer = io.BytesIO()
    # The size in which the picture is meant counts when an office program repeats it.
    picture.save(buffer, "PNG", dpi=(96 * sharpness, 96 * sharpness))
    return buffer.getvalue()


def png_size(png: bytes) -> tuple[int, int]:
    return int.from_bytes(png[16:20], "big"), int.from_bytes(png[20:24], "big")


def tiled(tile: bytes, size: tuple[int, int], to_tile: Matrix) -> bytes | None:
    """A PNG of `size` that shows the tile again and again. `to_tile` leads from its pixels to those of the first tile.

    None when the tiles are too small or too far away to be laid out.
    """
    from PIL import Image

    with Image.open(io.BytesIO(tile)) as first:
        xs, ys = zip(*(to_tile.apply(x, y) for x in (0, size[0]) for y in (0, size[1])))
        left, top = (math.floor(min(places) / side) - 1 for places, side in zip((xs, ys), first.size))
        columns, rows = (
            math.ceil(max(places) / side) + 1 - start for places, side, start in zip((xs, ys), first.size, (left, top))
        )
        if columns * rows > MOST_TILES or columns * rows * first.width * first.height > 4 * MOST_PIXELS:
            return None
        row = Image.new("RGBA", (columns * first.width, first.height))
        for column in range(columns):
            row.paste(first, (column * first.width, 0))
        sheet = Image.new("RGBA", (row.width, rows * row.height))
        for number in range(rows):
            sheet.paste(row, (0, number * row.height))
        a, b, c, d, e, f = translation(-left * first.width, -top * first.height) @ to_tile
    picture = sheet.transform(size, Image.Transform.AFFINE, (a, c, e, b, d, f), Image.Resampling.BILINEAR)
    buffer = io.BytesIO()
    picture.save(buffer, "PNG")
    return buffer.getvalue()


def _lay_picture(canvas, picture: Picture, to_pixels: Matrix) -> None:
    """Lays a picture where it belongs."""
    from PIL import Image

    box, back = picture.frame.box, (to_pixels @ picture.frame.matrix).inverse()
    if not back:
        return
    with Image.open(io.BytesIO(picture.media)) as source:
        left, top, right, bottom = picture.crop
        edges = left * source.width, top * source.height, (1 - right) * source.width, (1 - bottom) * source.height
        shown = source.convert("RGBA").crop(tuple(map(round, edges)))
    # Made as small as it will be seen first, since the transform alone would leave out pixels.
    sides = (
        max(1, min(side, round(length * to_pixels.scale))) for side, length in zip(shown.size, (box.width, box.height))
    )
    shown = shown.resize(tuple(sides), Image.Resampling.LANCZOS)
    a, b, c, d, e, f = scaling(shown.width / box.width, shown.height / box.height) @ translation(-box.x, -box.y) @ back
    layer = shown.transform(canvas.size, Image.Transform.AFFINE, (a, c, e, b, d, f), Image.Resampling.BILINEAR)
    alpha = layer.getchannel("A").point(lambda value: round(value * picture.opacity))
    layer.putalpha(alpha)
    canvas.alpha_composite(layer)


def _mask(path: Path, to_pixels: Matrix, size: tuple[int, int], pen_width: float | None):
    """White where the path is filled, or drawn with a pen of the given width."""
    from PIL import Image, ImageChops, ImageDraw

    whole = Image.new("L", size, 0)
    for i, points in enumerate(flattened(transformed(path, to_pixels))):
        # Pillow walks along the unseen part of a line too.
        chain = [(max(-FARTHEST, min(FARTHEST, x)), max(-FARTHEST, min(FARTHEST, y))) for x, y in points]
        layer = Image.new("L", size, 0) if i and not pen_width else whole
        pen = ImageDraw.Draw(layer)
        if pen_width:
            pen.line(chain, fill=255, width=round(min(max(1.0, pen_width), FARTHEST)), joint="curve")
        elif len(chain) > 2:
            pen.polygon(chain, fill=255)
        # Inner outlines cut holes.
        whole = ImageChops.difference(whole, layer) if layer is not whole else whole
    return whole


def _lay(picture, mask, color: Color) -> None:
    from PIL import Image

    alpha = mask.resize(picture.size, Image.Resampling.BOX).point(lambda value: round(value * color.alpha))
    layer = Image.new("RGBA", picture.size, (*color.channels, 0))
    layer.putalpha(alpha)
    picture.alpha_composite(layer)
