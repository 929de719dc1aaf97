"""Paints, strokes and effects."""
import math
from collections.abc import Callable

from ..drawing.geometry import Box, Frame
from ..drawing.items import Effect, Glow, Shadow, SoftEdge
from ..drawing.paint import Arrow, LinearGradient, Paint, Pattern, RadialGradient, Stop, Stroke, Tiles, stops_between
from ..drawing.raster import SHARPNESS, png_size
from .palette import Palette
from .xml import degrees, emu, per_100000, size

CAPS = {"round": "rnd", "square": "sq"}
JOINS = {"round": "<a:round/>", "bevel": "<a:bevel/>"}
HEAD_SIZES = ((2.5, "sm"), (4.0, "med"), (math.inf, "lg"))
"""Office programs draw heads 2, 3 or 5 times as wide as the line."""
THINNEST = 8 / 3
"""Heads of thinner lines are as large as if the line were two points wide."""

Embed = Callable[[bytes, str], str]
"""Stores a picture in the deck and gives its relationship id."""


def paint_xml(paint: Paint | None, frame: Frame, palette: Palette, embed: Embed) -> str:
    match paint:
        case None:
            return "<a:noFill/>"
        case LinearGradient() | RadialGradient():
            return _gradient_xml(
                paint if not frame.turn and not frame.mirrored else paint.under(frame.matrix), frame.box, palette
            )
        case Pattern(preset, foreground, background):
            return (
                f'<a:pattFill prst="{preset}"><a:fgClr>{palette.xml(foreground)}</a:fgClr>'
                f"<a:bgClr>{palette.xml(background)}</a:bgClr></a:pattFill>"
            )
        case Tiles():
            return _tiles_xml(paint, frame.bounds, embed)
    return f"<a:solidFill>{palette.xml(paint)}</a:solidFill>"


def _gradient_xml(gradient: LinearGradient | RadialGradient, box: Box, palette: Palette) -> str:
    values = [gradient.value(*corner) for corner in box.corners]
    if isinstance(gradient, LinearGradient):
        low, high = min(values), max(values)
        angle = math.degrees(math.atan2(gradient.b, gradient.a)) % 360
        way = f'<a:lin ang="{degrees(angle)}" scaled="0"/>'
    else:
        # A round gradient of an office program reaches to the farthest corner.
        low, high = 0.0, max(values)
        x, y = gradient.center
        left = min(1.0, max(0.0, (x - box.x) / box.width)) if box.width else 0.5
        top = min(1.0, max(0.0, (y - box.y) / box.height)) if box.height else 0.5
        sides = dict(zip("ltrb", (left, top, 1 - left, 1 - top)))
        inner = " ".join(f'{side}="{per_100000(share)}"' for side, share in sides.items())
        way = f'<a:path path="circle"><a:fillToRect {inner}/></a:path>'
    stops = stops_between(gradient.stops, low, high)
    if len({stop.color for stop in stops}) == 1:
        return f"<a:solidFill>{palette.xml(stops[0].color)}</a:solidFill>"
    return (
        f'<a:gradFill rotWithShape="1"><a:gsLst>{"".join(_stop_xml(s, palette) for s in stops)}</a:gsLst>{way}'
        "</a:gradFill>"
    )


def _stop_xml(stop: Stop, palette: Palette) -> str:
    return f'<a:gs pos="{per_100000(stop.offset)}">{palette.xml(stop.color)}</a:gs>'


def _tiles_xml(tiles: Tiles, bounds: Box, embed: Embed) -> str:
    alpha = f'<a:alphaModFix amt="{per_100000(tiles.opacity)}"/>' if tiles.opacity < 0.999 else ""
    blip = f'<a:blip r:embed="{embed(tiles.png, "png")}">{alpha}</a:blip>'
    if not tiles.repeated:
        return f'<a:blipFill rotWithShape="1">{blip}<a:stretch><a:fillRect/></a:stretch></a:blipFill>'
    width, height = png_size(tiles.png)
    x, y = (tiles.tile.x - bounds.x) % tiles.tile.width, (tiles.tile.y - bounds.y) % tiles.tile.height
    # LibreOffice measures the offset wrongly if the picture is scaled by much; here only what rounding adds is left.
    return (
        f'<a:blipFill dpi="{round(96 * SHARPNESS)}" rotWithShape="1">{blip}<a:srcRect/>'
        f'<a:tile tx="{emu(x)}" ty="{emu(y)}" sx="{per_100000(tiles.tile.width / width * SHARPNESS)}"'
        f' sy="{per_100000(tiles.tile.height / height * SHARPNESS)}" flip="none" algn="tl"/></a:blipFill>'
    )


def stroke_xml(stroke: Stroke | None, frame: Frame, palette: Palette, embed: Embed, tag: str = "ln") -> str:
    if not stroke:
        return f"<a:{tag}><a:noFill/></a:{tag}>"
    # A line can't be painted with a picture.
    paint = None if isinstance(stroke.paint, Tiles) else stroke.paint
    return (
        f'<a:{tag} w="{min(size(stroke.width), 20116800)}" cap="{CAPS.get(stroke.cap, "flat")}">'
        f"{paint_xml(paint, frame, palette, embed)}{_dashes_xml(stroke)}"
        f"{JOINS.get(stroke.join) or f'<a:miter lim={chr(34)}{per_100000(stroke.miter_limit)}{chr(34)}/>'}"
        f"{_head_xml('headEnd', stroke.head, stroke.width)}{_head_xml('tailEnd', stroke.tail, stroke.width)}</a:{tag}>"
    )


def _dashes_xml(stroke: Stroke) -> str:
    if not stroke.dashes:
        return ""
    pairs = zip(stroke.dashes[::2], stroke.dashes[1::2])
    dashes = (
        f'<a:ds d="{per_100000(dash / stroke.width)}" sp="{per_100000(gap / stroke.width)}"/>' for dash, gap in pairs
    )
    return f"<a:custDash>{''.join(dashes)}</a:custDash>"


def _head_xml(tag: str, arrow: Arrow | None, line: float) -> str:
    if not arrow:
        return ""
    across, along = (
        next(name for limit, name in HEAD_SIZES if measure / max(line, THINNEST) <= limit)
        for measure in (arrow.width, arrow.length)
    )
    return f'<a:{tag} type="{arrow.kind}" w="{across}" len="{along}"/>'


def effects_xml(effects: tuple[Effect, ...], palette: Palette) -> str:
    """Effects in the one order that is allowed, each kind once."""
    by_kind = {type(effect): effect for effect in reversed(effects)}
    inner = "".join(_effect_xml(by_kind[kind], palette) for kind in (Glow, Shadow, SoftEdge) if kind in by_kind)
    return f"<a:effectLst>{inner}</a:effectLst>" if inner else ""


def _effect_xml(effect: Effect, palette: Palette) -> str:
    match effect:
        case Glow(color, radius):
            return f'<a:glow rad="{size(radius)}">{palette.xml(color)}</a:glow>'
        case Shadow(color, dx, dy, blur):
            angle = math.degrees(math.atan2(dy, dx)) % 360
            return (
                f'<a:outerShdw blurRad="{size(2 * blur)}" dist="{size(math.hypot(dx, dy))}" dir="{degrees(angle)}"'
                f' algn="ctr" rotWithShape="0">{palette.xml(color)}</a:outerShdw>'
            )
    return f'<a:softEdge rad="{size(effect.radius)}"/>'
