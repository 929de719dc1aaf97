"""The numbers that a picture consists of, unpacked as fast as Pillow reads PNG files."""
import io
import struct
import zlib

from PIL import Image
from pdfminer.pdftypes import PDFStream, resolve1
from pdfminer.psparser import literal_name

_kinds = {1: 0, 2: 4, 3: 2, 4: 6}
"""How PNG calls pictures with so many bytes for each point."""


def samples(stream: PDFStream, height: int) -> bytes:
    filters = [(literal_name(name), params or {}) for name, params in stream.get_filters()]
    if len(filters) != 1 or filters[0][0] not in ("FlateDecode", "Fl") or stream.rawdata is None:
        return stream.get_data()
    params = {name: resolve1(value) for name, value in filters[0][1].items()}
    if int(params.get("Predictor", 1)) < 10:
        return stream.get_data()
    data = stream.rawdata
    if stream.decipher:
        data = stream.decipher(stream.objid, stream.genno, data, stream.attrs)
    bits = int(params.get("Colors", 1)) * int(params.get("BitsPerComponent", 8))
    row = -(-int(params.get("Columns", 1)) * bits // 8)
    return _from_png(data, row, height, max(1, bits // 8))


def _from_png(data: bytes, row: int, height: int, step: int) -> bytes:
    """Rows that say how they differ from each other are packed as in a PNG file, so they are made one."""
    head = struct.pack(">IIBBBBB", row // step, height, 8, _kinds[step], 0, 0, 0)
    chunks = ((b"IHDR", head), (b"IDAT", data), (b"IEND", b""))
    file = b"\x89PNG\r\n\x1a\n" + b"".join(
        struct.pack(">I", len(body)) + name + body + struct.pack(">I", zlib.crc32(name + body)) for name, body in chunks
    )
    return Image.open(io.BytesIO(file)).tobytes()
