"""Attributes that the slide editor reads. It refuses a whole page for one that it can't read."""
import re
from collections import defaultdict
from collections.abc import Callable, Iterator
from typing import NamedTuple

from ..issue import Issue, recommendation
from ..svg.color import parse_color
from ..svg.document import Element, local_name
from .page import CheckedPage
from .plain_number import plain_number
from .structure import EDITABLE
from .wording import and_others, named

FARTHEST = 100_000

_identity = re.compile(r"[A-Za-z_][\w.:-]{0,127}", re.ASCII).fullmatch
_paint = re.compile(r"#[0-9a-fA-F]{3,8}|none|currentColor|url\(#[A-Za-z_][\w.:-]{0,127}\)", re.ASCII).fullmatch


class Form(NamedTuple):
    """What an attribute may hold, in words and as a test."""

    words: str
    fits: Callable[[str], object]
    scope: str = "number"


def _number(holds: Callable[[float], bool]) -> Callable[[str], bool]:
    return lambda written: (value := plain_number(written)) is not None and holds(value)


PLACE = Form("a plain number", _number(lambda value: abs(value) <= FARTHEST))
SIZE = Form("a plain number above 0", _number(lambda value: 0 < value <= FARTHEST))
FONT_SIZE = Form("a plain number above 0 and up to 512", _number(lambda value: 0 < value <= 512))
OPACITY = Form("a plain number from 0 to 1", _number(lambda value: 0 <= value <= 1))
IDENTITY = Form("a Latin letter, then letters, digits or _ . : -", _identity, "svg-structure")
FAMILIES = Form("at most 120 characters long", lambda written: len(written) <= 120, "font")

TEXT = {"id": IDENTITY, "x": PLACE, "y": PLACE, "font-size": FONT_SIZE, "font-family": FAMILIES, "opacity": OPACITY}
BOX = {"id": IDENTITY, "x": PLACE, "y": PLACE, "width": SIZE, "height": SIZE, "opacity": OPACITY}
FORMS = {"text": TEXT, "tspan": TEXT, "rect": BOX, "image": BOX}


def writes_readable_attributes(page: CheckedPage) -> Iterator[Issue]:
    faults: dict[tuple[str, Form, bool], dict[str, None]] = defaultdict(dict)
    for element in page.document.elements:
        for name, form in FORMS.get(local_name(element), {}).items():
            if fault := _fault(element, name, form):
                is_read = _is_read(element)
                if is_read or element in page.shown:
                    faults[f"<{local_name(element)}> {name}", form, is_read][fault] = None
    for (part, form, is_read), found in faults.items():
        told = and_others(list(found))
        if is_read:
            yield Issue(f"{part} must be {form.words}, {told}", form.scope, blocking=True)
        else:
            yield recommendation(f"{part} should be {form.words}, {told}, so that people can edit the element")


def _fault(element: Element, name: str, form: Form) -> str:
    written = element.get(name, "").strip()
    if not written:
        return f"but {named(element)} has none" if form is SIZE else ""
    return "" if form.fits(written) else f'not "{written[:40]}"'


def _is_read(element: Element) -> bool:
    """The editor passes over a nameless box whose size it can't read, such as a background of 100%."""
    if local_name(element) in ("text", "tspan") or element.get("id"):
        return True
    return not any(_fault(element, name, SIZE) for name in ("width", "height"))


def separates_opacity(page: CheckedPage) -> Iterator[Issue]:
    better: dict[str, None] = {}
    for element in page.document.elements:
        for name in ("fill", "stroke"):
            written = element.get(name, "")
            color = parse_color(written)
            if color and color.alpha < 1:
                parts = f'"#{color.rgb}" {name}-opacity="{color.alpha:.2g}"' if color.alpha else '"none"'
                better[f'{name}={parts} for "{written}"'] = None
    if better:
        yield Issue(f"colour with alpha: write fill-opacity or stroke-opacity: {', '.join(better)}", "paint",
                    blocking=True)


def writes_plain_colors(page: CheckedPage) -> Iterator[Issue]:
    wrong: dict[str, dict[str, str]] = defaultdict(dict)
    for element in page.document.elements:
        is_read = local_name(element) in EDITABLE and _is_read(element)
        for written in filter(None, map(element.get, ("fill", "stroke", "stop-color", "flood-color"))):
            color = parse_color(written)
            # Nobody reads a colour of five digits: a browser takes black for it.
            is_wrong = not color and written.startswith("#") or is_read and not _paint(written)
            if is_wrong and not (color and color.alpha < 1):
                form = "#RRGGBB: " if color else "url(#id)" if "url(" in written else "#RRGGBB"
                wrong[form][f'"{written[:80]}"'] = f"#{color.rgb}" if color else ""
    for form, better in wrong.items():
        yield Issue(f"colour {', '.join(better)} must be written as {form}{', '.join(filter(None, better.values()))}",
                    "paint", blocking=True)
