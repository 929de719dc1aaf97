"""From the pages of a project to a deck and its report."""
from collections.abc import Sequence
from contextlib import suppress
from pathlib import Path
from typing import Any

from .canvas import Canvas, canvas_like
from .command import Failure
from .completeness import missing
from .drawing.draw import draw_page
from .drawing.media import Pictures
from .fingerprint import fingerprint
from .issue import Issue, category
from .page_notes import written_notes
from .page_role import is_hidden, page_role
from .pptx.deck import Slide, deck_file
from .project_file import FileRefused, read_project_file
from .quality.page_check import CheckedPage, check_page
from .replaced_file import replace_file, write_json
from .roster import PAGE_FOLDER, Page, read_page, read_roster
from .svg.document import Document, UnreadablePage

LONGEST_NOTES = 1 << 20


def export_project(project: Path, output: Path) -> None:
    """Writes the deck to `output` and its report to the project's `validation` folder."""
    pages = read_roster(project)
    if not pages:
        raise Failure(f"the project has no pages in {PAGE_FOLDER}")
    documents = [_read(page) for page in pages]
    canvas = canvas_like(documents[0].view_box)
    pictures = Pictures(project, project / PAGE_FOLDER)
    slides: list[Slide] = []
    checked: list[CheckedPage] = []
    issues: list[Issue] = []
    for page, document in zip(pages, documents):
        slides.append(_slide(project, page, document, pictures, canvas))
        checked.append(CheckedPage(page.name, document, slides[-1].drawing, canvas))
        issues += check_page(checked[-1])
    deck = deck_file(canvas, slides)
    issues += missing(deck, checked)
    replace_file(output, deck)
    write_json(
        project / "validation" / f"{output.name.removesuffix('.pptx')}.report.json",
        _report(output, len(deck), pages, issues),
    )


def deck_of_page(path: Path, project: Path, number: int) -> bytes:
    """The deck of one page, which may not yet be among those of the project."""
    page = read_page(path)
    document = _read(page)
    canvas = canvas_like(document.view_box)
    slide = _slide(project, page, document, Pictures(project, project / PAGE_FOLDER), canvas)
    return deck_file(canvas, [slide], number)


def _slide(project: Path, page: Page, document: Document, pictures: Pictures, canvas: Canvas) -> Slide:
    try:
        drawing = draw_page(document, pictures, canvas)
    except UnreadablePage as error:
        raise Failure(f"{page.name}: {error}") from error
    notes = _notes(project, page) or written_notes(document.root)
    return Slide(drawing, page_role(document.root), notes, is_hidden(document.root))


def _read(page: Page) -> Document:
    try:
        return page.document()
    except UnreadablePage as error:
        raise Failure(f"{page.name}: {error}") from error


def _notes(project: Path, page: Page) -> str:
    with suppress(FileRefused):
        return (
            read_project_file(project, project / "notes" / f"{page.stem}.md", LONGEST_NOTES)
            .decode("utf-8", "replace")
            .strip()
        )
    return ""


def _report(output: Path, size: int, pages: Sequence[Page], issues: Sequence[Issue]) -> dict[str, Any]:
    """Warnings here are shown to the user, so advice for the pages' author is left out."""
    marks = fingerprint(pages)
    warnings = [issue for issue in issues if not issue.blocking and not issue.is_recommendation]
    return {
        "schema_version": 1,
        "status": "passed-with-warnings" if warnings else "passed",
        "output": {"path": str(output), "bytes": size},
        "source": {"svg_slide_count": len(pages), "fingerprint": marks},
        "package": {"slides": len(pages)},
        "quality": {
            "source_fingerprint": marks,
            "categories": {
                "blocking": category(issue for issue in issues if issue.blocking),
                "introduced": category(warnings),
            },
        },
    }
