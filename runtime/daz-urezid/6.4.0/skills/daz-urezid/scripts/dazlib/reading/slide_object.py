"""What lies on a slide."""
from dataclasses import dataclass
from typing import Literal, NamedTuple

from lxml.etree import _Element as Element

from ..drawing.geometry import Frame
from .chart import Chart
from .table import Table
from .text import TextBody

Kind = Literal["shape", "line", "picture", "media", "table", "chart", "diagram", "embedded", "unknown"]
"""Text boxes are shapes; "media" are films and sounds, "embedded" files of other programs."""
Origin = Literal["slide", "layout", "master"]


class Picture(NamedTuple):
    part: str
    """Empty for a picture outside of the deck."""
    crop: tuple[float, float, float, float]
    """What is cut off at the left, top, right and bottom, as shares of the picture."""


@dataclass(frozen=True)
class SlideObject:
    id: str
    """As the deck numbers it; some programs give a number twice."""
    name: str
    description: str
    """The alternative text."""
    kind: Kind
    origin: Origin
    frame: Frame | None
    """In pixels, groups, rotation and inherited places reckoned in; None when the deck gives none."""
    placeholder: str
    """Its type, such as "title", "body" or "sldNum"; empty for all other things."""
    element: Element
    text: TextBody | None = None
    table: Table | None = None
    chart: Chart | None = None
    diagram: tuple[TextBody, ...] = ()
    """The texts of a diagram."""
    picture: Picture | None = None
    """Of a picture, the first one of a film, what an embedded file looks like, or the fill of a shape."""
