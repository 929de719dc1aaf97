"""PDF files whose table of contents is wrong, as after a broken transfer. Their objects may still be whole."""
import io
import re
from typing import BinaryIO

LARGEST = 60 << 20
_root = re.compile(rb"/Root\s+(\d+)\s+(\d+)\s+R")
_catalog = re.compile(rb"(\d+)\s+(\d+)\s+obj\s*<<(?:(?!endobj)[\s\S]){0,2000}?/Type\s*/Catalog")
_lock = re.compile(rb"/Encrypt\s+\d+\s+\d+\s+R"), re.compile(rb"/ID\s*\[[^\]]{0,200}\]")


def mended(file: BinaryIO) -> BinaryIO:
    """The same file without its tables, so that a reader has to look for the objects, and with a new end."""
    file.seek(0)
    data = file.read(LARGEST)
    roots = _root.findall(data) or _catalog.findall(data)
    if not roots:
        return io.BytesIO()
    number, generation = roots[-1]
    parts = [b"/Root %s %s R" % (number, generation), *(found[0] for lock in _lock if (found := lock.search(data)))]
    without_tables = data.replace(b"startxref", b"startxxxx").replace(b"trailer", b"trailex")
    return io.BytesIO(without_tables + b"\ntrailer\n<< " + b" ".join(parts) + b" >>\n")
