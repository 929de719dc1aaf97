"""The check of a template's folder: its description, and pages that others will be drawn on.

The application reads the printed text. It repairs some faults by itself and knows them by their wording, so this may only
change together with the application's own patterns.
"""
import re
from collections.abc import Iterable, Iterator, Sequence
from pathlib import Path
from typing import NamedTuple

from ..canvas import Canvas, canvas_like
from ..drawing.draw import draw_page
from ..drawing.media import Pictures
from ..issue import LONGEST_MESSAGE
from ..native.marked import MARK
from ..page_role import page_role
from ..pptx.placeholder import KINDS
from ..roster import read_page
from ..svg.document import Document, Element, UnreadablePage, local_name
from .bounds import BOUNDS
from .contrast import shows_its_words
from .page import CheckedPage
from .page_check import check_page
from .structure import SCOPE

PLACEHOLDER, CARRIER = "data-pptx-placeholder", "data-pptx-carrier"
VISUAL = frozenset("circle ellipse g image line path polygon polyline rect svg text use".split())
NATIVE = frozenset(("chart", "table"))
PICTURES = frozenset(("pic", "media"))
BODIES = frozenset(("body", "obj", "pic", "media", "chart", "tbl"))
ROOT = ("data-pptx-master", "data-pptx-master-name", "data-pptx-layout", "data-pptx-layout-name")
INHERITED = frozenset((SCOPE, "canvas", "filter", "gradient", "image", "number", "paint"))
"""The scopes of errors that every page drawn on a template would have too. Others depend on its words."""
LONGEST_SPEC = 512 << 10
_spec = re.compile(r"design_spec(?:\.(?:brand|style|layout|deck)\.[^/]+)?\.md").fullmatch
_kind = re.compile(r"^kind:[ \t]*(?:brand|style|layout|deck)[ \t]*$", re.MULTILINE).search


class Finding(NamedTuple):
    tag: str
    """One lower-case word."""
    message: str
    is_error: bool = True


class TemplateReport(NamedTuple):
    pages: int
    errors: list[Finding]
    warnings: list[Finding]

    @property
    def text(self) -> str:
        parts = [_section("Errors", self.errors), _section("Warnings", self.warnings)]
        end = "" if self.errors else f"[OK] {self.pages} pages checked"
        return "\n".join(part for part in (*parts, end) if part)


def _section(title: str, findings: Sequence[Finding]) -> str:
    lines = [f"[{finding.tag}] {finding.message}" for finding in findings]
    return "\n".join([f"{title} ({len(findings)}):", *lines]) if findings else ""


def check_template(folder: Path, canvas: Canvas | None) -> TemplateReport:
    """Templates of pages say their `canvas`. Brands and styles have none, and needn't have pages."""
    files = sorted(file for file in folder.iterdir() if file.is_file())
    pages = [file for file in files if file.suffix.lower() == ".svg"]
    found = [*_specs(file for file in files if _spec(file.name))]
    if canvas and not pages:
        found.append(Finding("structure", "the template has no SVG pages"))
    pictures = Pictures(folder.parent, folder)
    documents: list[tuple[str, Document]] = []
    for file in pages:
        try:
            document = read_page(file).document()
            found += _page(file.name, document, pictures, canvas)
            documents.append((file.name, document))
        except UnreadablePage as error:
            found.append(Finding("structure", f"{file.name}: SVG is not well-formed: {error}"))
    found += _unbounded(document for _, document in documents)
    # Nothing is said twice, and what is an error isn't also a warning.
    errors = {_line(finding.message): finding for finding in found if finding.is_error}
    warnings = {_line(finding.message): finding for finding in found if not finding.is_error}
    return TemplateReport(
        len(pages),
        [finding._replace(message=message) for message, finding in errors.items()],
        [finding._replace(message=message) for message, finding in warnings.items() if message not in errors],
    )


def _line(message: str) -> str:
    return " ".join(message.split())[:LONGEST_MESSAGE]


def _specs(files: Iterable[Path]) -> Iterator[Finding]:
    specs = list(files)
    if not specs:
        yield Finding("spec", "design_spec.md is missing")
    for spec in specs:
        text = spec.read_bytes()[:LONGEST_SPEC].decode("utf-8", "replace")
        if not text.startswith("---") or not _kind(text.split("\n---", 1)[0]):
            yield Finding("spec", f"{spec.name}: the front matter must say the kind: brand, style, layout or deck")


def _page(name: str, document: Document, pictures: Pictures, canvas: Canvas | None) -> Iterator[Finding]:
    canvas = canvas or canvas_like(document.view_box)
    page = CheckedPage(name, document, draw_page(document, pictures, canvas), canvas)
    yield from (Finding(tag, f"{name}: {message}", is_error) for tag, message, is_error in _structure(document))
    yield from (Finding("native", message) for message in _without_data(name, document))
    for issue in check_page(page):
        if issue.blocking and issue.scope not in ("native-object", "page-role", "layout", "grouping"):
            yield Finding(issue.scope.replace("-", "_"), f"{name}: {issue.message}", issue.scope in INHERITED)
    yield from (Finding(issue.scope, f"{name}: {issue.message}") for issue in shows_its_words(page))


def _structure(document: Document) -> Iterator[Finding]:
    """What makes a page usable as the layout of others."""
    for attribute in ROOT:
        if not document.root.get(attribute, "").strip():
            yield Finding("structure", f"the SVG root must declare {attribute}")
    for element in document.root:
        if local_name(element) in VISUAL and not element.get("id"):
            yield Finding("structure", f"a <{local_name(element)}> right in the root needs an id")
    marked = {element: written for element in document.elements if (written := element.get(PLACEHOLDER, "").strip())}
    for element, written in marked.items():
        yield from _placeholder(element, written)
    kinds = {KINDS.get(written) for written in marked.values()}
    if "title" not in kinds:
        yield Finding("placeholder", "missing conventional placeholder title", False)
    has_content = bool(kinds & BODIES) or any(element.get(MARK) for element in document.elements)
    if page_role(document.root) == "content" and not has_content:
        yield Finding("placeholder", "missing conventional placeholder body", False)


def _placeholder(element: Element, written: str) -> Iterator[Finding]:
    identity, kind = element.get("id", ""), KINDS.get(written)
    if local_name(element) != "g" or not identity:
        yield Finding("placeholder", f"a {written} placeholder must be a <g> with an id")
    elif not kind:
        yield Finding("placeholder", f"{identity} has unsupported {PLACEHOLDER}='{written}'")
    elif any(inner.get(PLACEHOLDER) for inner in element.iterdescendants()):
        yield Finding("placeholder", f"{identity} holds another placeholder")
    elif kind in PICTURES:
        if not _is_picture(_carriers(element)):
            word = "picture" if kind == "pic" else "media"
            rule = "one direct <image>, crop <svg>, or exact clipped-picture effect carrier"
            yield Finding("placeholder", f"{identity} {word} placeholder must be declared with {rule}")
    elif len(_carriers(element)) != 1:
        yield Finding("placeholder", f'{identity} needs exactly one direct child marked {CARRIER}="true"')


def _carriers(group: Element) -> list[Element]:
    return [child for child in group if local_name(child) in VISUAL and child.get(CARRIER) == "true"]


def _is_picture(carriers: Sequence[Element]) -> bool:
    """A picture by itself, in the window that crops it, or alone in a group that clips it."""
    if len(carriers) != 1:
        return False
    things = [child for child in carriers[0] if local_name(child) in VISUAL]
    holds_picture = len(things) == 1 and local_name(things[0]) == "image"
    return local_name(carriers[0]) == "image" or (local_name(carriers[0]) in ("svg", "g") and holds_picture)


def _without_data(name: str, document: Document) -> Iterator[str]:
    for element in document.elements:
        kind = element.get(MARK, "").strip().lower()
        if kind in NATIVE and not _has_data(element):
            place = f"{name} #{element.get('id', '')}"
            yield f"Invalid {MARK} marker on {place}: PPTX {kind} replacement marker requires JSON metadata"


def _has_data(element: Element) -> bool:
    written = (element.get("data-pptx-json"), element.get("data-pptx-data"))
    within = (c.text for c in element if local_name(c) == "metadata" and c.get("type") == "application/json")
    return any(text and text.strip() for text in (*written, *within))


def _unbounded(documents: Iterable[Document]) -> Iterator[Finding]:
    modules = [child for document in documents for child in document.root if local_name(child) == "g" and len(child)]
    count = sum(not module.get(BOUNDS) for module in modules)
    if count:
        yield Finding("structure", f"Detected {count} visible root-level <g> module(s) without explicit {BOUNDS}")
