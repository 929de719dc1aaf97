"""Which characters the numbers in Chinese, Japanese and Korean fonts mean, when a document doesn't say it.

The reader's own tables for this are cut off in Debian's packages. Those for the other direction are whole.
"""
from collections.abc import Iterator
from functools import cache

from pdfminer.cmapdb import CMapDB, UnicodeMap

ENCODINGS = {
    "Adobe-GB1": "UniGB-UTF16",
    "Adobe-CNS1": "UniCNS-UTF16",
    "Adobe-Japan1": "UniJIS-UTF16",
    "Adobe-Korea1": "UniKS-UTF16",
}
DIRECTIONS = "-H", "-V"
"""Lines that run downwards have other commas and brackets."""
DOUBLES = (range(0x2E80, 0x2FE0), range(0xE000, 0xFB00), range(0xFE10, 0xFE50))
"""Radicals, characters without a common meaning and old or upright forms. They look like usual characters."""


def use_whole_maps() -> None:
    """From now on, fonts are read with the tables that are whole."""
    CMapDB.get_unicode_map = staticmethod(lambda name, vertical=False: _characters(name))


@cache
def _characters(collection: str) -> UnicodeMap:
    encoding = ENCODINGS.get(collection)
    if not encoding:
        raise CMapDB.CMapNotFound(collection)
    found = UnicodeMap()
    letters = [item for direction in DIRECTIONS for item in _letters(CMapDB.get_cmap(encoding + direction).code2cid)]
    for letter, number in sorted(letters, key=lambda item: (_is_double(item[0]), item[0])):
        found.cid2unichr.setdefault(number, letter)
    return found


def _letters(codes: dict[int, object], start: bytes = b"") -> Iterator[tuple[str, int]]:
    for byte, inner in codes.items():
        if isinstance(inner, dict):
            yield from _letters(inner, start + bytes([byte]))
        else:
            yield (start + bytes([byte])).decode("utf-16-be", "ignore"), inner


def _is_double(letter: str) -> bool:
    return any(ord(part) in doubles for part in letter for doubles in DOUBLES)
