"""A page as a document for browsers, with a labelled frame around each object that states one."""
from pathlib import Path

from lxml import etree

from .command import Failure
from .pptx.xml import escaped
from .replaced_file import replace_file
from .roster import read_page
from .svg.document import UnreadablePage
from .svg.length import numbers

FRAMES = ("data-pptx-frame", "data-pptx-bounds")
NAMES = ("id", "data-pptx-source-ref")
SAFE = "default-src 'none'; img-src 'self' file: data:; style-src 'unsafe-inline'"
"""Pages come from outside, so nothing in them may run."""
STYLE = "body{margin:0;position:relative}svg{width:100%;display:block}svg+svg{position:absolute;top:0}"


def write_view(page: Path, output: Path) -> None:
    try:
        document = read_page(page).document()
    except UnreadablePage as error:
        raise Failure(f"{page.name}: {error}") from error
    view = " ".join(f"{side:g}" for side in document.view_box)
    frames = "".join(map(_frame, document.elements))
    drawn = etree.tostring(document.root, encoding="unicode")
    replace_file(output, (
        f'<!doctype html><meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="{SAFE}">'
        f'<title>{escaped(page.name)}</title><style>{STYLE}</style>{drawn}<svg viewBox="{view}">{frames}</svg>\n'
    ).encode())


def _frame(element: etree._Element) -> str:
    box = next((box for name in FRAMES if len(box := numbers(element.get(name))) == 4), None)
    if not box:
        return ""
    x, y, width, height = box
    name = escaped(next((element.get(name) for name in NAMES if element.get(name)), ""))
    return (
        f'<rect x="{x:g}" y="{y:g}" width="{width:g}" height="{height:g}" fill="none" stroke="#FF00AA"/>'
        f'<text x="{x + 3:g}" y="{y + 12:g}" font-size="11" fill="#FF00AA">{name}</text>'
    )
