"""A Word document as Markdown."""
from collections import Counter
from collections.abc import Iterator, Sequence
from contextlib import suppress
from pathlib import Path

from lxml.etree import _Element as Element

from ...command import Failure
from ...reading.chart import read_chart
from ...reading.damaged_deck import DamagedDeck
from ...reading.package import Package
from ..chart_table import chart_table
from ..markdown import document, heading, picture, plain
from ..picture_folder import PictureFolder
from ..web_page import web_page_blocks
from .body import MOST_PARAGRAPHS, Body, Part
from .names import NAMES, RELATION, w
from .numbering import Numbering
from .paragraph import ParagraphContent
from .styles import Styles

TITLE_LEVEL = 2
"""That of lines that only look like headings."""
CAPTIONS = ("图", "圖", "表", "figure", "fig.", "table", "abbildung", "tabelle")
NOTES = {"footnote": "footnotes", "endnote": "endnotes"}


def docx_to_markdown(path: Path, folder: PictureFolder) -> str:
    try:
        package = Package(path)
    except DamagedDeck as error:
        raise Failure("the file is damaged, protected or no Word document") from error
    main = package.related("", "officeDocument")
    if not main:
        raise Failure("the file is no Word document")
    return document(_Document(package, main, folder).blocks())


class _Document:
    def __init__(self, package: Package, main: str, folder: PictureFolder) -> None:
        self._package, self._main, self._folder = package, main, folder
        self._root = package.xml(main)
        styles = Styles(self._other("styles"))
        self._body = Body(styles, Numbering(self._other("numbering"), styles), self._foreign)
        self._notes = {
            (kind, note.get(w("id"), "")): note
            for kind, part in NOTES.items()
            if (notes := self._other(part)) is not None
            for note in notes.iterchildren(w(kind))
        }

    def _other(self, kind: str) -> Element | None:
        """A part beside the text. The text can be read without it."""
        part = self._package.related(self._main, kind)
        with suppress(DamagedDeck):
            return self._package.xml(part) if part and self._package.find(part) else None
        return None

    def blocks(self) -> Iterator[str]:
        root = self._root.find(w("body"))
        parts = list(self._body.parts(root if root is not None else self._root))
        if not any(part.level for part in parts):
            parts = [_as_title(part) for part in parts]
        times = Counter(address for part in parts if part.content for address, _ in part.content.pictures)
        waiting: list[tuple[str, str]] = []
        above = ""
        for at, part in enumerate(parts):
            if part.level:
                yield from self._written_notes(waiting, "footnote")
                above = part.text
            yield part.markdown
            waiting += part.notes
            if part.content:
                near = (part.text, *(other.text for other in (*parts[at + 1 : at + 2], *parts[max(0, at - 1) : at])))
                yield from self._beside(part.content, near, above, times)
        yield from self._written_notes(waiting, "footnote")
        yield from self._written_notes(waiting, "endnote")
        if self._body.is_cut:
            yield f"(The document is longer: this is the text of its first {MOST_PARAGRAPHS} paragraphs.)"

    def _written_notes(self, waiting: list[tuple[str, str]], kind: str) -> Iterator[str]:
        """The notes of a kind that the text has named since the last time."""
        named = [note for note in waiting if note[0] == kind]
        waiting[:] = [note for note in waiting if note[0] != kind]
        for note in named:
            found = self._notes.get(note)
            text = " ".join(part.text for part in self._body.parts(found)) if found is not None else ""
            if text.strip():
                yield f"[^{self._body.reader.note_number(note)}]: {' '.join(text.split())}"

    def _beside(
        self, content: ParagraphContent, near: Sequence[str], above: str, times: Counter[str]
    ) -> Iterator[str]:
        relations = self._package.relations(self._main)
        for address, words in content.pictures:
            relation = relations.get(address)
            if relation and not relation.is_external and times[address] == 1:
                saved = self._folder.save(lambda part=relation.target: self._package.read(part))
                caption = next((text for text in near if text.lower().startswith(CAPTIONS)), "") or words or above
                yield picture(caption[:200], saved) if saved else ""
        for address in content.charts:
            relation = relations.get(address)
            with suppress(DamagedDeck):
                if relation and not relation.is_external:
                    yield from chart_table(read_chart(self._package, relation.target))
        for diagram in content.diagrams:
            relation = relations.get(diagram.get(f"{RELATION}dm", ""))
            with suppress(DamagedDeck):
                if relation and not relation.is_external:
                    yield from _diagram_texts(self._package.xml(relation.target))

    def _foreign(self, chunk: Element) -> Iterator[Part]:
        relation = self._package.relations(self._main).get(chunk.get(f"{RELATION}id", ""))
        if not relation or relation.is_external or not self._package.find(relation.target):
            return
        if "html" in self._package.content_type(relation.target) or relation.target.lower().endswith(
            (".htm", ".html", ".xhtml", ".mht", ".mhtml")
        ):
            for block in web_page_blocks(self._package.read(relation.target)):
                level = len(block) - len(block.lstrip("#"))
                yield Part(block, block.lstrip("# ") if level else block, level)


def _as_title(part: Part) -> Part:
    """Many people make headings by hand, in bold letters."""
    if not part.looks_like_title:
        return part
    return part._replace(markdown=heading(TITLE_LEVEL, part.text), level=TITLE_LEVEL)


def _diagram_texts(data: Element) -> Iterator[str]:
    for point in data.iterfind("dgm:ptLst/dgm:pt", NAMES):
        if text := " ".join("".join(point.itertext(f"{{{NAMES['a']}}}t")).split()):
            yield f"- {plain(text)}"
