#!/usr/bin/python3
"""Writes the pack's table of text widths from font files: font_metrics.py TABLE.json "Arial=Regular.ttf,Bold.ttf" ...

Give free fonts that are as wide as the named ones. The fonts themselves are neither shipped nor needed afterwards.
"""
import json
import sys
from pathlib import Path

from fontTools.ttLib import TTFont

CHARACTERS = "".join(
    chr(code)
    for first, last in ((0x20, 0x7E), (0xA0, 0x17F), (0x391, 0x3C9), (0x410, 0x44F), (0x2010, 0x2026))
    for code in range(first, last + 1)
) + "€™←↑→↓−≈≠≤≥"


def per_mille(font: TTFont, value: float) -> int:
    return round(value * 1000 / font["head"].unitsPerEm)


def widths(font: TTFont) -> list[int]:
    """In thousandths of the font size; 0 where the font has no such character."""
    glyphs, advances = font.getBestCmap(), font["hmtx"]
    return [per_mille(font, advances[glyphs[ord(c)]][0]) if ord(c) in glyphs else 0 for c in CHARACTERS]


def family(regular: TTFont, bold: TTFont) -> dict:
    return {
        "ascent": per_mille(regular, regular["hhea"].ascent),
        "descent": -per_mille(regular, regular["hhea"].descent),
        # Very old fonts don't state it; half the size is what browsers take then.
        "x_height": per_mille(regular, getattr(regular["OS/2"], "sxHeight", 0)) or 500,
        "regular": widths(regular),
        "bold": widths(bold),
    }


def main(target: str, *entries: str) -> None:
    families = {}
    for entry in entries:
        name, files = entry.split("=", 1)
        families[name.lower()] = family(*(TTFont(file, fontNumber=0) for file in files.split(",")))
    entries = (f"{json.dumps(name)}: {json.dumps(data, separators=(',', ':'))}" for name, data in families.items())
    lines = ",\n".join(entries)
    table = f'{{"characters": {json.dumps(CHARACTERS)},\n"families": {{\n{lines}\n}}}}\n'
    Path(target).write_text(table, encoding="utf-8", newline="\n")


if __name__ == "__main__":
    main(*sys.argv[1:])
