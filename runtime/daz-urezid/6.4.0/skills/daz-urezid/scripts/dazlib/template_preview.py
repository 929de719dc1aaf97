"""A deck of all pages of a template, by which people judge it."""
from pathlib import Path

from .canvas import canvas_like
from .drawing.draw import draw_page
from .drawing.media import Pictures
from .page_role import page_role
from .pptx.deck import Slide, deck_file
from .quality.malformed import reason
from .replaced_file import replace_file
from .roster import read_page
from .svg.document import Document, UnreadablePage

NAME = "template-preview.pptx"


def preview_template(workspace: Path) -> list[str]:
    """Writes the deck into the workspace's `exports`, unless there are faults, which it returns."""
    folder = workspace / "templates"
    pages = [read_page(file) for file in sorted(folder.iterdir()) if file.suffix.lower() == ".svg" and file.is_file()]
    documents: list[Document] = []
    slides: list[Slide] = []
    faults = [] if pages else ["the template has no SVG pages"]
    pictures = Pictures(workspace, folder)
    for page in pages:
        try:
            documents.append(page.document())
            drawing = draw_page(documents[-1], pictures, canvas_like(documents[0].view_box))
            slides.append(Slide(drawing, page_role(documents[-1].root), ""))
        except UnreadablePage as error:
            faults.append(f"{page.name}: {reason(error, page.data)}")
    if not faults:
        replace_file(workspace / "exports" / NAME, deck_file(canvas_like(documents[0].view_box), slides))
    return faults
