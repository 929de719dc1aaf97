"""Web pages as Markdown: some documents hold their text like this."""
import email
import email.policy
from collections.abc import Iterator

from lxml import html
from lxml.html import HtmlElement

from .markdown import heading, plain, table

SKIPPED = ("head", "script", "style", "noscript", "template", "title")
BLOCKS = {
    "p", "div", "section", "article", "header", "footer", "ul", "ol", "li", "table", "blockquote", "pre", "dl", "dt",
    "dd", "h1", "h2", "h3", "h4", "h5", "h6", "body", "html", "main", "form", "hr",
}  # fmt: skip


def web_page_blocks(data: bytes) -> Iterator[str]:
    """Of a page, or of an archive that holds one with its pictures."""
    if b"<" not in data[:200].lstrip()[:1] and b"MIME-Version" in data[:4000]:
        message = email.message_from_bytes(data, policy=email.policy.default)
        page = message.get_body(("html", "plain"))
        data = page.get_content().encode() if page else b""
    try:
        root = html.document_fromstring(data, parser=html.HTMLParser(encoding=_encoding(data), no_network=True))
    except (ValueError, LookupError, html.etree.ParserError):
        return
    yield from _blocks(root)


def _encoding(data: bytes) -> str | None:
    """Pages say how they are written; those that don't are mostly UTF-8."""
    if b"charset" in data[:2000].lower():
        return None
    try:
        data.decode("utf-8")
    except UnicodeDecodeError:
        return None
    return "utf-8"


def _blocks(element: HtmlElement) -> Iterator[str]:
    inline: list[str] = [element.text or ""]
    for child in element:
        if not isinstance(child.tag, str) or child.tag in SKIPPED:
            inline.append(child.tail or "")
        elif child.tag in BLOCKS:
            yield from _written("".join(inline), element.tag)
            yield from _table(child) if child.tag == "table" else _blocks(child)
            inline = [child.tail or ""]
        else:
            inline += ["\n" if child.tag == "br" else _text(child), child.tail or ""]
    yield from _written("".join(inline), element.tag)


def _written(text: str, tag: str) -> Iterator[str]:
    text = " ".join(text.split())
    if not text:
        return
    if tag[0] == "h" and tag[1:].isdigit():
        yield heading(int(tag[1:]), text)
    else:
        yield f"- {plain(text)}" if tag == "li" else plain(text)


def _table(element: HtmlElement) -> Iterator[str]:
    rows = [[" ".join(_text(cell).split()) for cell in row if cell.tag in ("td", "th")] for row in element.iter("tr")]
    if max(map(len, rows), default=0) > 1 and next(element.iter("h1", "h2", "h3"), None) is None:
        yield table(rows)
    else:
        for cell in element.iter("td", "th"):
            yield from _blocks(cell)


def _text(element: HtmlElement) -> str:
    texts = element.xpath(f".//text()[not({' or '.join(f'ancestor::{name}' for name in SKIPPED)})]")
    return (" " if element.tag in BLOCKS else "").join(texts)
