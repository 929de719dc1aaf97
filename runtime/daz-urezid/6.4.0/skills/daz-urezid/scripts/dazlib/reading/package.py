"""The parts of an office file, read within limits, and how they point to each other."""
import posixpath
import re
import zipfile
import zlib
from collections.abc import Mapping
from functools import cached_property
from pathlib import Path
from typing import IO, BinaryIO, NamedTuple
from urllib.parse import unquote

from lxml.etree import _Element as Element

from ..safe_xml import UnsafeXml, as_utf8, parse_xml
from .damaged_deck import DamagedDeck

MAX_XML_BYTES = 64 << 20
MAX_BYTES = 2 << 30
"""Of everything, unpacked."""
MAX_ELEMENTS = 1_000_000
"""Of one part. Many small elements take far more room in memory than in the file."""

OLD_OFFICE_FILE = bytes.fromhex("D0CF11E0A1B11AE1")
"""Begins files of the time before Office Open XML, and the shell around those with a password."""
ENCRYPTED = "EncryptedPackage".encode("utf-16-le")

_strict = re.compile(rb"""(["'])http://purl\.oclc\.org/ooxml/(\w+)/(\w+)""").sub


class Relation(NamedTuple):
    kind: str
    """The last word of its type, such as "slideLayout"."""
    target: str
    """The name of a part, or an address outside of the file."""
    is_external: bool


class Package:
    """Parts go by their names from the top of the package, such as "ppt/slides/slide1.xml"."""

    def __init__(self, file: Path | BinaryIO) -> None:
        try:
            self._archive = zipfile.ZipFile(file)
        except (zipfile.BadZipFile, ValueError, NotImplementedError) as error:
            raise DamagedDeck(_why_no_archive(file)) from error
        self.sizes = {_plain(entry.filename): entry.file_size for entry in self._archive.infolist()}
        self._entries = {_plain(entry.filename): entry for entry in self._archive.infolist()}
        self._by_lower_case = {name.lower(): name for name in self._entries}
        if sum(self.sizes.values()) > MAX_BYTES:
            raise DamagedDeck(f"the file holds more than {MAX_BYTES >> 30} GiB")
        self._relations: dict[str, Mapping[str, Relation]] = {}

    @property
    def entries(self) -> list[zipfile.ZipInfo]:
        """As they stand in the file."""
        return self._archive.infolist()

    def open(self, name: str) -> IO[bytes]:
        """A part that may be too large to be held as a whole."""
        return self._archive.open(self._entries[name])

    @property
    def names(self) -> list[str]:
        """All parts in the order of the file."""
        return [name for name in self._entries if not name.endswith("/")]

    def find(self, name: str) -> str | None:
        """The part that a name means: letter case doesn't count, and blanks may be written as "%20"."""
        for written in (name, unquote(name)):
            if found := self._by_lower_case.get(written.lower()):
                return found
        return None

    def read(self, name: str, most: int = MAX_BYTES) -> bytes:
        found = self.find(name)
        if found is None:
            raise DamagedDeck(f"the file lacks its part {_short(name)}")
        if self.sizes[found] > most:
            raise DamagedDeck(f"the part {_short(name)} is larger than {most >> 20} MiB")
        try:
            return self._archive.read(self._entries[found])
        except (zipfile.BadZipFile, zlib.error, RuntimeError, EOFError, OSError, ValueError) as error:
            raise DamagedDeck(f"the part {_short(name)} is damaged") from error

    def xml(self, name: str) -> Element:
        """The root of a part. The strict form of the format has names of its own, which become the usual ones."""
        data = as_utf8(self.read(name, MAX_XML_BYTES))
        if b"purl.oclc.org" in data:
            data = _strict(rb"\1http://schemas.openxmlformats.org/\2/2006/\3", data)
        try:
            return parse_xml(data, MAX_ELEMENTS)
        except UnsafeXml as error:
            raise DamagedDeck(f"the part {_short(name)} can't be read: {error}") from error

    def relations(self, name: str) -> Mapping[str, Relation]:
        """Where a part points to, by the ids that it uses. The empty name asks for the package itself."""
        if name not in self._relations:
            self._relations[name] = self._read_relations(name)
        return self._relations[name]

    def related(self, name: str, kind: str) -> str | None:
        """The first part of a kind that a part points to."""
        found = (relation for relation in self.relations(name).values() if relation.kind == kind)
        return next((relation.target for relation in found if not relation.is_external), None)

    def _read_relations(self, name: str) -> dict[str, Relation]:
        part = relations_of(name)
        if not self.find(part):
            return {}
        found = {}
        for entry in self.xml(part).iterchildren("{*}Relationship"):
            relation = relation_of(entry, posixpath.dirname(name))
            target = None if relation.is_external else self.find(relation.target)
            found[entry.get("Id", "")] = relation._replace(target=target or relation.target)
        return found

    @cached_property
    def _types(self) -> tuple[dict[str, str], dict[str, str]]:
        """The content types by part and by ending."""
        entries = list(self.xml("[Content_Types].xml"))
        return (
            {_plain(e.get("PartName")).lower(): e.get("ContentType", "") for e in entries if e.get("PartName")},
            {e.get("Extension").lower(): e.get("ContentType", "") for e in entries if e.get("Extension")},
        )

    def content_type(self, name: str) -> str:
        parts, endings = self._types
        return parts.get(name.lower()) or endings.get(posixpath.splitext(name)[1].lstrip(".").lower(), "")


def relations_of(name: str) -> str:
    """The part that holds the relationships of another one."""
    folder, file = posixpath.split(name)
    return posixpath.join(folder, "_rels", f"{file}.rels")


def relation_of(entry: Element, folder: str) -> Relation:
    target, kind = entry.get("Target", ""), entry.get("Type", "").rsplit("/", 1)[-1]
    if entry.get("TargetMode") == "External":
        return Relation(kind, target, True)
    # Some programs write a place within the part behind its name.
    return Relation(kind, _plain(posixpath.join("/", folder, target.replace("\\", "/").split("#")[0])), False)


def _plain(name: str) -> str:
    folder = "/" if name.endswith("/") else ""
    return posixpath.normpath("/" + name.replace("\\", "/")).lstrip("/") + folder


def _short(name: str) -> str:
    return name[-120:]


def _why_no_archive(file: Path | BinaryIO) -> str:
    with open(file, "rb") if isinstance(file, Path) else file as opened:
        opened.seek(0)
        start = opened.read(1 << 16)
        if not start.startswith(OLD_OFFICE_FILE):
            return "the file is damaged or no PowerPoint file"
        while start:
            if ENCRYPTED in start:
                return "the file is encrypted with a password"
            more = opened.read(1 << 20)
            start = start[-len(ENCRYPTED) :] + more if more else b""
    return "the file has the old PowerPoint format (.ppt); save it as .pptx first"
