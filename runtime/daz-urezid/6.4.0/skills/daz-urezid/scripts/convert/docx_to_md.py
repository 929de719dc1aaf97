#!/usr/bin/env python3
"""Writes a Word document as Markdown, with its pictures beside it.

docx_to_md.py DOCUMENT.docx -o TEXT.md
"""
import sys
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parents[1]))

from dazlib.documents.conversion import Converter, convert_with  # noqa: E402


def load() -> Converter:
    from dazlib.documents.docx.reading import docx_to_markdown

    return docx_to_markdown


if __name__ == "__main__":
    convert_with(__doc__.splitlines()[0], load)
