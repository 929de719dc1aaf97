"""Numbers as the application reads them from attributes: without unit, and one only."""
import math
import re

from ..svg.length import NUMBER

_number = re.compile(rf"\s*({NUMBER})\s*", re.ASCII).fullmatch


def plain_number(text: str) -> float | None:
    match = _number(text)
    value = float(match[1]) if match else math.inf
    return value if math.isfinite(value) else None


def box_of(text: str) -> tuple[float, float, float, float] | None:
    """The four numbers of "x y width height" with a positive size."""
    words = re.split(r"[\s,]+", text.strip(), maxsplit=4)
    values = [plain_number(word) for word in words] if len(words) == 4 else [None]
    return tuple(values) if None not in values and values[2] > 0 and values[3] > 0 else None
