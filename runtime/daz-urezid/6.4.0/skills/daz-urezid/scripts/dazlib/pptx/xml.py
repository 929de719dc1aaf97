"""Names, units and escaping of Office Open XML."""
import re
from functools import lru_cache

from ..canvas import EMU_PER_PIXEL

HEADER = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
DRAWING = "http://schemas.openxmlformats.org/drawingml/2006/main"
RELATIONS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships"
PRESENTATION = "http://schemas.openxmlformats.org/presentationml/2006/main"
NAMESPACES = f'xmlns:a="{DRAWING}" xmlns:r="{RELATIONS}" xmlns:p="{PRESENTATION}"'

FARTHEST = 2_000_000_000
"""Coordinates are 32-bit numbers."""

_unwritable = re.compile("[\x00-\x08\x0b\x0c\x0e-\x1f\ud800-\udfff\ufffe\uffff]").sub
_special = {ord("&"): "&amp;", ord("<"): "&lt;", ord(">"): "&gt;", ord('"'): "&quot;", ord("\n"): "&#10;"}


def emu(pixels: float) -> int:
    return max(-FARTHEST, min(FARTHEST, round(pixels * EMU_PER_PIXEL)))


def size(pixels: float) -> int:
    """A width or height, which is never negative."""
    return max(0, emu(pixels))


def points(pixels: float) -> int:
    """In hundredths of a point, as text is measured."""
    return round(pixels * 75)


def per_100000(share: float) -> int:
    return max(-FARTHEST, min(FARTHEST, round(share * 100000)))


def degrees(angle: float) -> int:
    """In 60000ths, from 0 up to a full turn."""
    return round(angle * 60000) % 21_600_000


@lru_cache(4096)
def escaped(text: str) -> str:
    return _unwritable("", text).translate(_special)
