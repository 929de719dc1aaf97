#!/usr/bin/env python3
"""Writes a workbook as Markdown.

xlsx_to_md.py WORKBOOK.xlsx -o TEXT.md
"""
import sys
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parents[1]))

from dazlib.documents.conversion import Converter, convert_with  # noqa: E402


def load() -> Converter:
    from dazlib.documents.xlsx.reading import xlsx_to_markdown

    return xlsx_to_markdown


if __name__ == "__main__":
    convert_with(__doc__.splitlines()[0], load)
