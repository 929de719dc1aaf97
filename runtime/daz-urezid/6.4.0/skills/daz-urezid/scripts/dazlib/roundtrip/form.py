"""The strict form of the format has names of its own, which everything new in a deck has to bear."""
import re

from ..pptx.xml import RELATIONS
from ..reading.deck import Deck

_names = re.compile(r'(["\'])http://schemas\.openxmlformats\.org/(\w+)/2006/(\w+)').sub


def in_form(source: Deck, text: str) -> bytes:
    is_strict = b"purl.oclc.org/ooxml" in source.package.read(source.part)
    return (_names(r"\1http://purl.oclc.org/ooxml/\2/\3", text) if is_strict else text).encode()


def relations_namespace(source: Deck) -> str:
    return in_form(source, f'"{RELATIONS}"').decode().strip('"')


def kind_of(source: Deck, word: str) -> str:
    """The whole name of a kind of relationship."""
    return f"{relations_namespace(source)}/{word}"
