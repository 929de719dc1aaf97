"""What one paragraph says, and what hangs on it: text boxes, pictures, charts, notes and formulas."""
from collections.abc import Iterator
from dataclasses import dataclass, field

from lxml.etree import _Element as Element

from ...old_signs import legible
from .names import NAMES, RELATION, members, w
from .styles import Styles

FORMULA = f"{{{NAMES['m']}}}"


@dataclass
class ParagraphContent:
    text: str = ""
    """With a line feed for each line break."""
    is_bold: bool = False
    boxes: list[Element] = field(default_factory=list)
    """The `w:txbxContent` of each text box."""
    pictures: list[tuple[str, str]] = field(default_factory=list)
    """The id of a relationship and the alternative text."""
    charts: list[str] = field(default_factory=list)
    diagrams: list[Element] = field(default_factory=list)
    formulas: list[str] = field(default_factory=list)
    word_art: list[str] = field(default_factory=list)
    notes: list[tuple[str, str]] = field(default_factory=list)
    """"footnote" or "endnote", and the id."""


class ParagraphReader:
    def __init__(self, styles: Styles) -> None:
        self._styles = styles
        self._note_numbers: dict[tuple[str, str], int] = {}

    def note_number(self, note: tuple[str, str]) -> int:
        return self._note_numbers.setdefault(note, len(self._note_numbers) + 1)

    def read(self, paragraph: Element) -> ParagraphContent:
        content = ParagraphContent()
        style = self._styles.of(paragraph.find(w("pPr")))
        texts, bold = [], 0
        for part in members(paragraph):
            if part.tag == w("r"):
                own = part.find(w("rPr"))
                text = "" if self._styles.hides(own, style) else "".join(self._run(part, content))
                texts.append(text)
                bold += len(text.strip()) if self._styles.is_bold(own, style) else 0
            elif part.tag.startswith(FORMULA):
                formula = "".join(part.itertext(f"{FORMULA}t")).strip()
                content.formulas += [formula] if formula else []
        content.text = "".join(texts)
        content.is_bold = bold > 0.9 * sum(len(text.strip()) for text in texts) > 0
        return content

    def _run(self, run: Element, content: ParagraphContent) -> Iterator[str]:
        for part in members(run):
            match part.tag.removeprefix(f"{{{NAMES['w']}}}"):
                case "t":
                    yield part.text or ""
                case "tab" | "ptab":
                    yield " "
                case "br" | "cr":
                    yield "\n"
                case "noBreakHyphen":
                    yield "-"
                case "sym":
                    yield legible(_character(part.get(w("char"))))
                case "ruby":
                    for base in part.iterfind(f"{w('rubyBase')}/{w('r')}"):
                        yield from self._run(base, content)
                case "footnoteReference" | "endnoteReference" as kind:
                    note = (kind.removesuffix("Reference"), part.get(w("id"), ""))
                    content.notes.append(note)
                    yield f"[^{self.note_number(note)}]"
                case "drawing" | "pict" | "object":
                    _look_into(part, content)


def _character(text: str | None) -> str:
    try:
        code = int(text or "0", 16)
    except ValueError:
        return ""
    return chr(code) if 0 < code < 0x110000 and not 0xD800 <= code < 0xE000 else ""


def _look_into(drawing: Element, content: ParagraphContent) -> None:
    """Drawings hold texts and pictures at any depth."""
    words = " ".join(drawing.xpath("(.//wp:docPr/@descr | .//v:shape/@alt)[1]", namespaces=NAMES))
    waiting = [drawing]
    while waiting:
        element = waiting.pop()
        if element.tag == w("txbxContent"):
            content.boxes.append(element)
        elif element.tag == f"{{{NAMES['a']}}}blip" and element.get(f"{RELATION}embed"):
            content.pictures.append((element.get(f"{RELATION}embed"), words))
        elif element.tag == f"{{{NAMES['v']}}}imagedata" and element.get(f"{RELATION}id"):
            content.pictures.append((element.get(f"{RELATION}id"), words))
        elif element.tag == f"{{{NAMES['v']}}}textpath" and element.get("string"):
            content.word_art.append(element.get("string"))
        elif element.tag == f"{{{NAMES['c']}}}chart" and element.get(f"{RELATION}id"):
            content.charts.append(element.get(f"{RELATION}id"))
        elif element.tag == f"{{{NAMES['dgm']}}}relIds":
            content.diagrams.append(element)
        else:
            waiting += reversed(list(members(element)))
