"""Names of Office Open XML that readers need, and its measures."""
import re

from lxml.etree import _Element as Element

from ..canvas import EMU_PER_PIXEL
from ..pptx.xml import DRAWING, PRESENTATION, RELATIONS

CHART = "http://schemas.openxmlformats.org/drawingml/2006/chart"
CHART_2016 = "http://schemas.microsoft.com/office/drawing/2014/chartex"
DIAGRAM = "http://schemas.openxmlformats.org/drawingml/2006/diagram"
DRAWN_DIAGRAM = "http://schemas.microsoft.com/office/drawing/2008/diagram"
MATH = "http://schemas.openxmlformats.org/officeDocument/2006/math"
NAMES = {
    "a": DRAWING,
    "p": PRESENTATION,
    "r": RELATIONS,
    "c": CHART,
    "cx": CHART_2016,
    "dgm": DIAGRAM,
    "dsp": DRAWN_DIAGRAM,
    "m": MATH,
    "p14": "http://schemas.microsoft.com/office/powerpoint/2010/main",
}

EMU_PER_UNIT = {"mm": 36000, "cm": 360000, "in": 914400, "pt": 12700, "pc": 152400, "pi": 152400}
_measure = re.compile(r"(-?[0-9.]+)(mm|cm|in|pt|pc|pi)").fullmatch


def name(prefixed: str) -> str:
    """The full name behind one such as "a:t"."""
    prefix, local = prefixed.split(":")
    return f"{{{NAMES[prefix]}}}{local}"


def local(element: Element) -> str:
    return element.tag.rsplit("}", 1)[-1]


def pixels(text: str | None) -> float:
    """A length: plain numbers are English Metric Units, and the strict form also writes "2.5cm"."""
    if text and (measured := _measure(text)):
        return float(measured[1]) * EMU_PER_UNIT[measured[2]] / EMU_PER_PIXEL
    return number(text) / EMU_PER_PIXEL


def share(text: str | None, default: float = 1.0) -> float:
    """A part of a whole, in thousandths of a percent or as "45%"."""
    if text is None:
        return default
    return number(text[:-1]) / 100 if text.endswith("%") else number(text) / 100_000


def number(text: str | None, default: float = 0.0) -> float:
    """Numbers of other programs may be anything; what is none counts as the default."""
    try:
        value = float(text) if text else default
    except ValueError:
        return default
    return value if abs(value) < 1e15 else default


def whole(text: str | None, default: int = 0) -> int:
    return int(number(text, default))


def truth(text: str | None, default: bool = False) -> bool:
    return default if text is None else text in ("1", "true", "on")
