"""Numbers and lengths as SVG and CSS write them.

Pages may hold megabytes of junk. So no expression here has two ways to read the same characters: each way would be
tried for each of them.
"""
import math
import re

NUMBER = r"[-+]?(?:\d+(?:\.\d*)?|\.\d+)(?:[eE][-+]?\d+)?"
_numbers = re.compile(NUMBER, re.ASCII).findall
_length = re.compile(rf"({NUMBER})\s*([a-zA-Z%]*)", re.ASCII).fullmatch

PIXELS = {"": 1.0, "px": 1.0, "pt": 4 / 3, "pc": 16.0, "in": 96.0, "cm": 96 / 2.54, "mm": 9.6 / 2.54, "q": 2.4 / 2.54}
FARTHEST = 1e7
"""No drawing reaches this far; beyond it numbers would overflow the measures of office files."""


def numbers(text: str | None) -> list[float]:
    """All numbers in a list such as `points` or `viewBox`, however they are separated."""
    return [_bounded(float(number)) for number in _numbers(text)] if text else []


def length(text: str | None, whole: float = 1.0, font_size: float = 16.0) -> float | None:
    """A length in pixels; percentages are taken of `whole`. None when there is no valid length."""
    match = _length(text.strip()) if text else None
    if not match:
        return None
    number, unit = float(match[1]), match[2].lower()
    if unit in PIXELS:
        factor = PIXELS[unit]
    elif unit == "%":
        factor = whole / 100
    elif unit in ("em", "rem"):
        factor = font_size if unit == "em" else 16.0
    elif unit in ("ex", "ch"):
        factor = font_size / 2
    else:
        return None
    return _bounded(number * factor)


def share(text: str | None, default: float = 1.0) -> float:
    """An opacity or offset between 0 and 1, as a number or percentage."""
    value = length(text)
    return default if value is None else min(1.0, max(0.0, value))


def angle(text: str) -> float | None:
    """An angle in degrees."""
    match = _length(text.strip())
    turns = {"": 1.0, "deg": 1.0, "rad": 180 / math.pi, "grad": 0.9, "turn": 360.0}
    return float(match[1]) * turns[match[2]] if match and match[2] in turns else None


def _bounded(number: float) -> float:
    return max(-FARTHEST, min(FARTHEST, number))
