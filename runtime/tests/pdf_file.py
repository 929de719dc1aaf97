"""Small PDF documents, written by hand."""
import hashlib
import zlib
from collections.abc import Sequence

from pdfminer.arcfour import Arcfour

PADDING = bytes.fromhex("28BF4E5E4E758A4164004E56FFFA01082E2E00B6D0683E802F0CA9FE6453697A")
LATIN = "/Type /Font /Subtype /Type1 /BaseFont /Helvetica"
CHINESE = (
    "/Type /Font /Subtype /Type0 /BaseFont /SimSun /Encoding /GBK-EUC-H /DescendantFonts [<< /Type /Font"
    " /Subtype /CIDFontType0 /BaseFont /SimSun /CIDSystemInfo << /Registry (Adobe) /Ordering (GB1) /Supplement 2 >>"
    " /FontDescriptor << /Type /FontDescriptor /FontName /SimSun /Flags 4 >> >>]"
)


def line(x: float, y: float, text: str, size: float = 10, font: str = "F") -> str:
    """The drawing of one line of text."""
    return f"BT /{font} {size} Tf 1 0 0 1 {x} {y} Tm {shown(text)} Tj ET"


def shown(text: str) -> str:
    return f"<{text.encode('gbk' if not text.isascii() else 'ascii').hex()}>"


class PdfFile:
    """Objects go by their numbers, and whoever adds one gets its number."""

    def __init__(self) -> None:
        self.objects: list[bytes] = [b"", b""]
        self.pages: list[int] = []
        self.pictures: dict[str, int] = {}
        upright = CHINESE.replace("GBK-EUC-H", "GBK-EUC-V")
        self.fonts = {"F": f"<< {LATIN} >>", "C": f"<< {CHINESE} >>", "V": f"<< {upright} >>"}

    def add(self, head: str, data: bytes | None = None) -> int:
        body = f"<< {head} >>".encode()
        if data is not None:
            body = f"<< {head} /Length {len(data)} >>\nstream\n".encode() + data + b"\nendstream"
        self.objects.append(body)
        return len(self.objects)

    def picture(self, name: str, width: int, height: int, data: bytes) -> None:
        """Colours as samples, three bytes for each point."""
        head = f"/Type /XObject /Subtype /Image /Width {width} /Height {height} /BitsPerComponent 8"
        self.pictures[name] = self.add(f"{head} /ColorSpace /DeviceRGB /Filter /FlateDecode", zlib.compress(data))

    def page(self, *drawing: str, extra: str = "") -> None:
        content = self.add("/Filter /FlateDecode", zlib.compress("\n".join(drawing).encode()))
        fonts = " ".join(f"/{name} {font}" for name, font in self.fonts.items())
        pictures = " ".join(f"/{name} {number} 0 R" for name, number in self.pictures.items())
        resources = f"/Resources << /Font << {fonts} >> /XObject << {pictures} >> >>"
        self.pages.append(
            self.add(f"/Type /Page /Parent 2 0 R /MediaBox [0 0 600 800] {resources} /Contents {content} 0 R {extra}")
        )

    def write(self, password: str | None = None) -> bytes:
        """With a password, be it the empty one, the document is encrypted."""
        self.objects[0] = b"<< /Type /Catalog /Pages 2 0 R >>"
        kids = " ".join(f"{page} 0 R" for page in self.pages)
        self.objects[1] = f"<< /Type /Pages /Kids [{kids}] /Count {len(self.pages)} >>".encode()
        lock = _Lock(password) if password is not None else None
        trailer = f"/Root 1 0 R /Size {len(self.objects) + 1} {lock.entry if lock else ''}"
        data, places = b"%PDF-1.4\n", []
        for number, body in enumerate(self.objects, 1):
            places.append(len(data))
            data += f"{number} 0 obj\n".encode() + (lock.closed(number, body) if lock else body) + b"\nendobj\n"
        table = "".join(f"{place:010d} 00000 n \n" for place in places)
        start = len(data)
        head = f"xref\n0 {len(places) + 1}\n0000000000 65535 f \n{table}trailer\n<< {trailer} >>\n"
        return data + f"{head}startxref\n{start}\n%%EOF\n".encode()


class _Lock:
    """The oldest way to encrypt, which all readers know. Only streams are closed."""

    def __init__(self, password: str) -> None:
        user = (password.encode() + PADDING)[:32]
        owner = Arcfour(hashlib.md5((b"owner" + PADDING)[:32]).digest()[:5]).encrypt(user)
        identity = b"0123456789abcdef"
        self._key = hashlib.md5(user + owner + (-4 & 0xFFFFFFFF).to_bytes(4, "little") + identity).digest()[:5]
        proof = Arcfour(self._key).encrypt(PADDING)
        self.entry = (
            f"/ID [<{identity.hex()}> <{identity.hex()}>]"
            f" /Encrypt << /Filter /Standard /V 1 /R 2 /O <{owner.hex()}> /U <{proof.hex()}> /P -4 >>"
        )

    def closed(self, number: int, body: bytes) -> bytes:
        head, found, rest = body.partition(b"stream\n")
        if not found:
            return body
        data = rest.removesuffix(b"\nendstream")
        key = hashlib.md5(self._key + number.to_bytes(3, "little") + b"\0\0").digest()[:10]
        return head + found + Arcfour(key).encrypt(data) + b"\nendstream"


def pdf(*pages: Sequence[str]) -> bytes:
    """A document whose pages consist of these drawings."""
    file = PdfFile()
    for page in pages:
        file.page(*page)
    return file.write()
