"""The pages of a project, each read once: what is checked, fingerprinted and converted are the same bytes."""
import hashlib
import os
import re
from pathlib import Path
from typing import NamedTuple

from .command import Failure
from .svg.document import MAX_BYTES, Document, UnreadablePage

PAGE_FOLDER = "svg_output"
PAGE_NAME = re.compile(r"(\d+)_[a-z]+\.svg", re.ASCII)


class Page(NamedTuple):
    name: str
    data: bytes
    """The page, or for an oversized one its beginning: one byte more than a reader of pages accepts."""
    sha256: str
    """Of the whole file."""
    is_locked: bool = False
    """Whether the computer refuses to open the file, so that nothing is known of it."""

    @property
    def stem(self) -> str:
        return self.name.removesuffix(".svg")

    def document(self) -> Document:
        if self.is_locked:
            raise UnreadablePage("the file can't be opened")
        return Document(self.data)


def read_page(path: Path) -> Page:
    digest, data = hashlib.sha256(), b""
    try:
        with open(path, "rb") as file:
            while block := file.read(1 << 20):
                digest.update(block)
                data += block[: MAX_BYTES + 1 - len(data)]
    except PermissionError:
        return Page(path.name, b"", digest.hexdigest(), is_locked=True)
    return Page(path.name, data, digest.hexdigest())


def read_roster(project: Path) -> list[Page]:
    """All pages in slide order. Hidden files that come and go beside them belong to running page checks."""
    folder = project / PAGE_FOLDER
    if not folder.is_dir():
        raise Failure(f"the project has no folder {PAGE_FOLDER}")
    found = []
    with os.scandir(folder) as entries:
        for entry in entries:
            match = PAGE_NAME.fullmatch(entry.name)
            if match and entry.is_file(follow_symlinks=False):
                found.append((int(match[1]), entry.name))
    return [read_page(folder / name) for _, name in sorted(found)]
