"""The things on a slide: what a person would click on."""
from collections.abc import Iterator
from dataclasses import dataclass, field
from typing import Any

from ..svg.color import Color
from ..svg.path import Path
from .geometry import Box, Frame, path_bounds, union
from .paint import Paint, Stroke


@dataclass(frozen=True, slots=True)
class Label:
    """How a thing is called and described, and where a click on it leads."""

    name: str
    description: str = ""
    link: str = ""
    placeholder: str = ""
    """The kind of layout placeholder that the page wants it to be."""
    placeholder_index: int | None = None


@dataclass(frozen=True, slots=True)
class Shadow:
    color: Color
    dx: float
    dy: float
    blur: float
    """The standard deviation."""


@dataclass(frozen=True, slots=True)
class Glow:
    color: Color
    radius: float


@dataclass(frozen=True, slots=True)
class SoftEdge:
    radius: float


@dataclass(frozen=True, slots=True)
class Blur:
    """Asks for a blurred picture; no office effect, so it is drawn in other ways."""

    deviation: float


Effect = Shadow | Glow | SoftEdge | Blur


@dataclass(frozen=True, slots=True)
class Preset:
    """A shape with a name of its own and handles to change it."""

    name: str
    adjustments: tuple[tuple[str, int], ...] = ()


@dataclass(frozen=True, slots=True)
class Outline:
    """A free form in page coordinates, in which inner subpaths cut holes."""

    path: Path


Geometry = Preset | Outline
RECTANGLE = Preset("rect")


@dataclass(slots=True)
class Shape:
    label: Label
    frame: Frame
    geometry: Geometry
    fill: Paint | None = None
    stroke: Stroke | None = None
    effects: tuple[Effect, ...] = ()

    @property
    def bounds(self) -> Box:
        return self.frame.bounds


@dataclass(slots=True)
class Picture:
    label: Label
    frame: Frame
    media: bytes
    extension: str
    crop: tuple[float, float, float, float] = (0.0, 0.0, 0.0, 0.0)
    """The shares cut off at the left, top, right and bottom."""
    geometry: Geometry = RECTANGLE
    stroke: Stroke | None = None
    effects: tuple[Effect, ...] = ()
    opacity: float = 1.0

    @property
    def bounds(self) -> Box:
        return self.frame.bounds


@dataclass(frozen=True, slots=True)
class Run:
    """Text in one font and colour."""

    text: str
    latin: str
    east_asian: str
    size: float
    paint: Paint | None
    bold: bool = False
    italic: bool = False
    underline: bool = False
    strike: bool = False
    capitals: str = ""
    """Empty, "all" or "small"."""
    spacing: float = 0.0
    """Extra room behind each character."""
    raised: float = 0.0
    """Share of the size by which it stands above (or below) the line; it is drawn smaller then."""
    outline: Stroke | None = None
    effects: tuple[Effect, ...] = ()
    link: str = ""


@dataclass(slots=True)
class Paragraph:
    lines: list[list[Run]]
    """Broken where the page breaks them."""
    align: str = "start"
    spacing: float = 1.0
    """Line height in units of single spacing."""
    space_before: float = 0.0
    indent: float = 0.0
    """Of all lines but the first."""
    first_indent: float = 0.0

    @property
    def text(self) -> str:
        return "\n".join("".join(run.text for run in line) for line in self.lines)


@dataclass(slots=True)
class TextBox:
    label: Label
    frame: Frame
    paragraphs: list[Paragraph]
    vertical: bool = False
    ink: Box | None = None
    """Where the letters are, unturned."""

    @property
    def bounds(self) -> Box:
        return self.frame.bounds

    @property
    def text(self) -> str:
        return "\n".join(paragraph.text for paragraph in self.paragraphs)


@dataclass(slots=True)
class Native:
    """A table or chart with its data."""

    label: Label
    frame: Frame
    content: Any
    """A `Table` or `Chart`."""

    @property
    def bounds(self) -> Box:
        return self.frame.bounds


@dataclass(slots=True)
class Group:
    label: Label
    children: list["Item"] = field(default_factory=list)

    @property
    def bounds(self) -> Box:
        return union(child.bounds for child in self.children) or Box(0, 0, 0, 0)


Item = Shape | Picture | TextBox | Native | Group


def leaves(items: list[Item]) -> Iterator[Item]:
    """Everything that is drawn, from back to front."""
    for item in items:
        if isinstance(item, Group):
            yield from leaves(item.children)
        else:
            yield item


def runs(item: Item) -> Iterator[Run]:
    """All pieces of a text that have a font and colour of their own. Other things have none."""
    if isinstance(item, TextBox):
        for paragraph in item.paragraphs:
            for line in paragraph.lines:
                yield from line


def outline_shape(label: Label, path: Path, **properties: Any) -> Shape:
    return Shape(label, Frame(path_bounds(path)), Outline(path), **properties)
