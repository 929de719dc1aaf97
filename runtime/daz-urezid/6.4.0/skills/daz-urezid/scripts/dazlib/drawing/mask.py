"""Masks: plain light and dark shapes cut like a clip path, a gradient fades what lies behind it."""
import io
from collections.abc import Sequence
from dataclasses import replace
from typing import NamedTuple

from ..svg.color import Color
from ..svg.matrix import scaling, translation
from ..svg.path import Path
from .clip import Region, area_region
from .items import Item, Picture, Shape, leaves
from .media import encoded
from .outline import drawn_path
from .paint import LinearGradient, RadialGradient, Stop, color_at
from .polygon import combined

Fade = LinearGradient | RadialGradient
"""A gradient of which only the strength counts: 1 shows, 0 hides."""
LONGEST_SIDE = 1600


class Mask(NamedTuple):
    seen: Region
    fade: Fade | None


def read_mask(drawn: Sequence[Item]) -> Mask:
    """What a mask lets through, given its drawing: later shapes cover earlier ones."""
    area: Path = []
    fade: Fade | None = None
    for shape in leaves(list(drawn)):
        if not isinstance(shape, Shape) or not shape.fill:
            continue
        if isinstance(shape.fill, Fade):
            fade = shape.fill
        shows = not isinstance(shape.fill, Color) or _strength(shape.fill) >= 0.5
        keep = (lambda a, b: bool(a & 1 or b)) if shows else (lambda a, b: bool(a & 1 and not b))
        area = combined(area, drawn_path(shape), keep) if area or not shows else drawn_path(shape)
    return Mask(area_region(area), fade)


def _strength(color: Color) -> float:
    red, green, blue = color.channels
    return (0.2126 * red + 0.7152 * green + 0.0722 * blue) / 255 * color.alpha


def faded_shape(shape: Shape, fade: Fade) -> Shape:
    """A plain colour becomes a gradient of the same colour; other fills stay as they are."""
    if not isinstance(shape.fill, Color):
        return shape
    stops = tuple(Stop(offset, shape.fill.faded(max(_strength(color), 1e-6))) for offset, color in fade.stops)
    return replace(shape, fill=replace(fade, stops=stops))


def faded_picture(picture: Picture, fade: Fade) -> Picture:
    """The picture with the fading in its own pixels, since office programs can't fade one to a side."""
    from PIL import Image, ImageChops

    left, top, right, bottom = picture.crop
    with Image.open(io.BytesIO(picture.media)) as source:
        x, y = round(left * source.width), round(top * source.height)
        end_x, end_y = round((1 - right) * source.width), round((1 - bottom) * source.height)
        shown = source.crop((x, y, max(x + 1, end_x), max(y + 1, end_y))).convert("RGBA")
    shown.thumbnail((LONGEST_SIDE, LONGEST_SIDE))
    box = picture.frame.box
    to_page = (
        picture.frame.matrix @ translation(box.x, box.y) @ scaling(box.width / shown.width, box.height / shown.height)
    )
    shown.putalpha(ImageChops.multiply(shown.getchannel("A"), _strengths(fade.under(to_page), shown.size)))
    media = encoded(shown)
    return replace(picture, media=media.data, extension=media.extension, crop=(0.0, 0.0, 0.0, 0.0))


def _strengths(fade: Fade, size: tuple[int, int]):
    """The fade as a grey picture, laid out by Pillow's own ramps."""
    from PIL import Image

    levels = [round(255 * _strength(color_at(fade.stops, i / 255))) for i in range(256)]
    if isinstance(fade, LinearGradient):
        # The ramp goes on at both ends, because outside of it the transform leaves black.
        ramp = Image.new("L", (3, 768), 255)
        ramp.paste(0, (0, 0, 3, 256))
        ramp.paste(Image.linear_gradient("L").resize((3, 256)), (0, 256))
        way = (0, 0, 1, 255 * fade.a, 255 * fade.b, 255 * fade.c + 256)
        ends = 0 if fade.value(0, 0) < 0.5 else 255
    else:
        ramp, unit = Image.radial_gradient("L"), fade.to_unit
        way = tuple(128 * value for value in (unit.a, unit.c, unit.e + 1, unit.b, unit.d, unit.f + 1))
        ends = 255
    return ramp.transform(size, Image.Transform.AFFINE, way, Image.Resampling.BILINEAR, fillcolor=ends).point(levels)
