"""XML from outside: no document types, no entities, nothing fetched, bounded in size, depth and elements."""
import codecs
import re

from lxml import etree
from lxml.etree import _Element as Element

MAX_ATTRIBUTES = 2000
"""Of one element. Readers of XML compare each with all others."""

_tags = re.compile(rb"""<(?:[^<>"']+|"[^"<]*"|'[^'<]*')*""").finditer
_declaration = re.compile(rb"\s*<\?xml[^>]*\?>").match


class UnsafeXml(Exception):
    """Why a text isn't read, in one line."""


def parse_xml(data: bytes, most_elements: int | None = None) -> Element:
    """The root, without comments and processing instructions."""
    if has_document_type(data):
        raise UnsafeXml("document types and entities are not allowed")
    if most_elements and data.count(b"<") - data.count(b"</") > most_elements:
        raise UnsafeXml(f"there are more than {most_elements} elements")
    # Most texts don't even have as many in all.
    if data.count(b"=") > MAX_ATTRIBUTES and any(tag[0].count(b"=") > MAX_ATTRIBUTES for tag in _tags(data)):
        raise UnsafeXml(f"an element has more than {MAX_ATTRIBUTES} attributes")
    parser = etree.XMLParser(
        encoding="utf-8",
        resolve_entities=False,
        no_network=True,
        load_dtd=False,
        huge_tree=False,
        remove_comments=True,
        remove_pis=True,
    )
    try:
        return etree.fromstring(data, parser)
    except (etree.XMLSyntaxError, ValueError) as error:
        raise UnsafeXml(str(getattr(error, "msg", error)) or "no content") from error


def as_utf8(data: bytes) -> bytes:
    """Office programs may write UTF-16, always with its mark."""
    if not data.startswith((codecs.BOM_UTF16_LE, codecs.BOM_UTF16_BE)):
        return data
    text = data.decode("utf-16", "replace").encode()
    declared = _declaration(text)
    return text[declared.end() :] if declared else text


def has_document_type(data: bytes) -> bool:
    """Looks only at what may stand before the root, since a text may well speak of document types."""
    at = 3 if data.startswith(codecs.BOM_UTF8) else 0
    while True:
        while data[at : at + 1].isspace():
            at += 1
        end = {b"<?": b"?>", b"<!": b"-->"}.get(data[at : at + 2])
        if end is None or data.startswith(b"<!D", at):
            return data.startswith(b"<!D", at)
        at = data.find(end, at) + len(end)
        if at < len(end):
            return False
