"""The properties that hold for an element, after attributes, style rules and inheritance."""
import re

from .color import BLACK, Color, parse_color
from .length import length, numbers, share

INHERITED = frozenset(
    """clip-rule color cursor direction dominant-baseline fill fill-opacity fill-rule font-family font-size font-style
    font-variant font-variant-caps font-weight image-rendering letter-spacing marker-end marker-mid marker-start
    paint-order stroke stroke-dasharray stroke-dashoffset stroke-linecap stroke-linejoin stroke-miterlimit
    stroke-opacity stroke-width text-anchor text-decoration text-transform visibility white-space word-spacing
    writing-mode""".split()
)
"""Text decoration isn't inherited by the letter of CSS, but a decorated element draws it under all that it holds."""

OWN = frozenset(
    """alignment-baseline baseline-shift clip-path display filter flood-color flood-opacity isolation mask
    mix-blend-mode opacity stop-color stop-opacity transform transform-box transform-origin vector-effect
    x y width height cx cy r rx ry d""".split()
)
PRESENTATION = INHERITED | OWN

LONGEST_VALUE = 1000
"""Of a CSS variable, in characters."""

FONT_SIZES = {"xx-small": 9, "x-small": 10, "small": 13, "medium": 16, "large": 18, "x-large": 24, "xx-large": 32}
WEIGHTS = {"normal": 400, "bold": 700, "bolder": 700, "lighter": 300}
_font = re.compile(
    r"(?P<before>(?:(?:normal|italic|oblique|small-caps|bold|bolder|lighter|[1-9]00)\s+)*)"
    r"(?P<size>[\d.]+(?:px|pt|em|rem|%)?)(?:\s*/\s*[\d.]+[a-z%]*)?\s+(?P<family>.+)",
    re.I,
)
_variable = re.compile(r"var\(\s*(--[\w-]+)\s*(?:,([^()]*))?\)")


class Style:
    """Immutable; an element that says nothing new shares its parent's inherited values."""

    __slots__ = ("_inherited", "_own", "font_size")

    def __init__(self, inherited: dict[str, str], own: dict[str, str], font_size: float) -> None:
        self._inherited, self._own, self.font_size = inherited, own, font_size

    def child(self, declared: dict[str, str]) -> "Style":
        """The style of a child element on which `declared` is written."""
        if not declared:
            return Style(self._inherited, declared, self.font_size)
        inherited, own = self._inherited, {}
        for name, value in _expanded(declared, inherited):
            if value in ("inherit", "unset", "initial", "revert"):
                value = self.get(name) if value == "inherit" else None
                if value is None:
                    continue
            if name in INHERITED or name.startswith("--"):
                if inherited is self._inherited:
                    inherited = dict(inherited)
                inherited[name] = value
            else:
                own[name] = value
        return Style(inherited, own, _font_size(declared, inherited, self.font_size))

    def get(self, name: str, default: str | None = None) -> str | None:
        value = self._own.get(name)
        return self._inherited.get(name, default) if value is None else value

    def length(self, name: str, whole: float = 1.0) -> float | None:
        return length(self.get(name), whole, self.font_size)

    def share(self, name: str) -> float:
        """An opacity; 1 when nothing is said."""
        return share(self.get(name))

    def numbers(self, name: str) -> list[float]:
        return numbers(self.get(name))

    def color(self, name: str, default: Color = BLACK) -> Color:
        """A colour; what can't be read counts as not said."""
        value = self.get(name)
        if value is None:
            return default
        if value.lower() == "currentcolor":
            return self.color("color") if name != "color" else default
        return parse_color(value) or default

    @property
    def weight(self) -> int:
        value = self.get("font-weight", "normal").lower()
        return WEIGHTS.get(value) or (int(value) if value.isdecimal() and len(value) < 5 else 400)

    @property
    def families(self) -> list[str]:
        """The font families in order of preference, generic names included."""
        names = (name.strip().strip("\"'").strip() for name in self.get("font-family", "").split(","))
        return [name for name in names if name]

    @property
    def displayed(self) -> bool:
        return self._own.get("display") != "none"

    @property
    def visible(self) -> bool:
        return self._inherited.get("visibility", "visible") == "visible"


ROOT_STYLE = Style({}, {}, 16.0)


def _expanded(declared: dict[str, str], inherited: dict[str, str]):
    """The declarations with CSS variables filled in and the `font` shorthand taken apart."""
    for name, value in declared.items():
        if "var(" in value:
            value = _without_variables(value, inherited | declared)
        if name == "font" and (font := _font.fullmatch(value.strip())):
            for word in font["before"].lower().split():
                if word in ("italic", "oblique"):
                    yield "font-style", word
                elif word in WEIGHTS or word.isdecimal():
                    yield "font-weight", word
            yield "font-size", font["size"]
            yield "font-family", font["family"]
        else:
            yield name, value


def _without_variables(value: str, known: dict[str, str]) -> str:
    """The value with CSS variables filled in. They may hold each other, but not grow without end."""
    for _ in range(8):
        if len(value) > LONGEST_VALUE or "var(" not in value:
            break
        value = _variable.sub(lambda found: known.get(found[1], found[2] or "")[:LONGEST_VALUE].strip(), value)
    return value


def _font_size(declared: dict[str, str], inherited: dict[str, str], parent: float) -> float:
    if "font-size" not in declared and "font" not in declared:
        return parent
    text = inherited.get("font-size", "")
    size = FONT_SIZES.get(text) or length(text, parent, parent)
    return min(size, 4000.0) if size is not None and size >= 0 else parent
