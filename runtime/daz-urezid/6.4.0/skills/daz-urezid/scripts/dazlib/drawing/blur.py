"""Blurred shapes: spots of light behind a title, mostly. Office programs can't blur, but soften edges inwards."""
import math
from dataclasses import replace

from ..svg.color import Color
from ..svg.matrix import scaling, translation
from ..svg.path import transformed
from .geometry import Frame
from .items import Outline, Preset, Shape, SoftEdge
from .paint import RadialGradient, Stop

REACH = 2.0
"""How far a blur is seen beyond the edge, in standard deviations."""


def blurred(shape: Shape, deviation: float) -> Shape:
    """The shape grown by what the blur adds, and softened by as much on both sides of its old edge."""
    box, reach = shape.frame.box, REACH * deviation
    grown = box.grown(reach)
    if shape.geometry == Preset("ellipse") and isinstance(shape.fill, Color):
        # A round gradient shows a blurred disc more exactly than a soft edge.
        radius = max(1e-3, min(box.width, box.height) / 2)
        to_unit = scaling(2 / grown.width, 2 / grown.height) @ translation(-grown.center[0], -grown.center[1])
        paint = RadialGradient(_profile(shape.fill, radius, deviation), to_unit, grown.center)
        return replace(shape, frame=shape.frame._replace(box=grown), fill=paint, stroke=None, effects=())
    geometry = shape.geometry
    if isinstance(geometry, Outline) and box.width and box.height:
        (x, y), growth = box.center, scaling(grown.width / box.width, grown.height / box.height)
        geometry = Outline(transformed(geometry.path, translation(x, y) @ growth @ translation(-x, -y)))
    softness = SoftEdge(min(reach, min(grown.width, grown.height) / 4))
    return replace(
        shape, frame=Frame(grown, shape.frame.turn, shape.frame.mirrored), geometry=geometry, effects=(softness,)
    )


def _profile(color: Color, radius: float, deviation: float) -> tuple[Stop, ...]:
    """The strength of a blurred disc from its middle outwards."""
    whole = radius + REACH * deviation
    middle = 1 - math.exp(-((radius / deviation) ** 2) / 2)
    shares = (i / 6 for i in range(7))
    return tuple(
        Stop(
            share,
            color.faded(0.0 if share == 1 else min(middle, _normal((radius - share * whole) / deviation)) or 1e-6),
        )
        for share in shares
    )


def _normal(deviations: float) -> float:
    return (1 + math.erf(deviations / math.sqrt(2))) / 2
