"""The things on a slide: what a person would click on."""
from collections.abc import Iterator
from dataclasses import dataclass, field, replace
from typing import Any, NamedTuple

from ..svg.color import Color
from ..svg.path import Path
from .geometry import Box, Frame, path_bounds, union
from .paint import Paint, Stroke


ANCHORS = {"start": 0.0, "middle": 0.5, "end": 1.0}
"""Which part of a line stands before its place."""


@dataclass(frozen=True, slots=True)
class Label:
    """How a thing is called and described, and where a click on it leads."""

    name: str
    description: str = ""
    link: str = ""
    placeholder: str = ""
    """The kind of layout placeholder that the page wants it to be."""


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
    text: "TextBox | None" = None
    """What is written into it."""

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
    is_page_number: bool = False
    """Whether office programs count it anew."""

    def with_text(self, text: str) -> "Run":
        return replace(self, text=text)


class SetLine(NamedTuple):
    """A line of text where the page sets it. By their lines, texts can be laid out anew together."""

    runs: list[Run]
    x: float
    """The place of its anchor."""
    y: float
    """Of its baseline."""
    size: float
    width: float
    trailing: float
    """The width of a blank at the end. It isn't seen, but browsers centre the line as if it were."""
    anchor: str
    begins_paragraph: bool

    @property
    def left(self) -> float:
        return self.x - (self.width + self.trailing) * ANCHORS[self.anchor]

    @property
    def right(self) -> float:
        return self.left + self.width

    @property
    def text(self) -> str:
        return "".join(run.text for run in self.runs)


class Bullet(NamedTuple):
    """The mark of a list item, which belongs to the paragraph and not to its text."""

    text: str
    run: Run
    """Its font and colour."""
    scheme: str = ""
    """The way of numbering; empty for a bullet that is always the same."""
    start: int = 1
    """The number with which the list begins."""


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
    bullet: Bullet | None = None
    level: int = 0
    """How deep it lies within lists of lists."""

    @property
    def text(self) -> str:
        return "\n".join("".join(run.text for run in line) for line in self.lines)


class Curve(NamedTuple):
    """An arc of the circle in a text's frame, along which it is written. Its middle is the top or the bottom."""

    is_above: bool
    """Whether letters stand on the outside of the circle, else on the inside."""
    sweep: float
    """In degrees."""


@dataclass(slots=True)
class TextBox:
    label: Label
    frame: Frame
    paragraphs: list[Paragraph]
    vertical: bool = False
    ink: Box | None = None
    """Where the letters are, unturned."""
    curve: Curve | None = None
    room: Box | None = None
    """Where the page says that it may spread."""
    wraps: bool = False
    """Whether lines break at the edge of the box, too."""
    setting: tuple[SetLine, ...] = ()
    """Its lines as the page sets them, as long as nobody has found their paragraphs. None for text that is turned."""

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


def seen(item: Item) -> Box:
    """Where something is to be seen. The box of a text is often larger than its letters."""
    is_known = isinstance(item, TextBox) and item.ink and (item.curve or not item.frame.turn)
    return item.ink if is_known else item.bounds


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
