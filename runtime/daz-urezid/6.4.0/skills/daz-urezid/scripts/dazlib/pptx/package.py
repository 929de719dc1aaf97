"""The file around the parts: a ZIP archive with content types and relationships."""
import hashlib
import io
import posixpath
import zipfile

from .relations import PACKAGE, Relations
from .xml import HEADER

OFFICE = "application/vnd.openxmlformats-officedocument"
ENDINGS = {
    "rels": "application/vnd.openxmlformats-package.relationships+xml",
    "png": "image/png",
    "jpeg": "image/jpeg",
    "gif": "image/gif",
    "xlsx": f"{OFFICE}.spreadsheetml.sheet",
}
LONG_AGO = (1980, 1, 1, 0, 0, 0)
"""The same pages give the same file, byte for byte."""


class Package:
    def __init__(self) -> None:
        self._parts: dict[str, bytes] = {}
        self._types: dict[str, str] = {}
        self._pictures: dict[bytes, str] = {}
        self._charts = 0

    def add(self, name: str, content_type: str, data: str, relations: Relations | None = None) -> None:
        """Adds an XML part; `name` begins at the top of the package."""
        self._parts[name] = data.encode()
        self._types[name] = content_type
        if relations:
            self.add_relations(name, relations)

    def add_relations(self, name: str, relations: Relations) -> None:
        """Adds the relationships of a part, or with an empty name those of the package."""
        folder, file = posixpath.split(name)
        self._parts[posixpath.join(folder, "_rels", f"{file}.rels")] = relations.xml().encode()

    def add_picture(self, data: bytes, extension: str) -> str:
        """Stores a picture once, however often it is used, and gives its file name."""
        digest = hashlib.sha256(data).digest()
        if digest not in self._pictures:
            self._pictures[digest] = f"image{len(self._pictures) + 1}.{extension}"
            self._parts[f"ppt/media/{self._pictures[digest]}"] = data
        return self._pictures[digest]

    def add_workbook(self, data: bytes) -> str:
        """Stores the data of the next chart and gives its file name. Equal ones aren't shared: people change them."""
        name = f"workbook{self._charts + 1}.xlsx"
        self._parts[f"ppt/embeddings/{name}"] = data
        return name

    def add_chart(self, data: str, relations: Relations) -> str:
        """Adds the next chart and gives its file name."""
        self._charts += 1
        name = f"chart{self._charts}.xml"
        self.add(f"ppt/charts/{name}", f"{OFFICE}.drawingml.chart+xml", data, relations)
        return name

    def file(self) -> bytes:
        endings = {name.rsplit(".", 1)[-1] for name in self._parts}
        types = "".join(f'<Default Extension="{e}" ContentType="{t}"/>' for e, t in ENDINGS.items() if e in endings)
        types += "".join(f'<Override PartName="/{name}" ContentType="{kind}"/>' for name, kind in self._types.items())
        content = f'{HEADER}<Types xmlns="{PACKAGE}/content-types">{types}</Types>'
        buffer = io.BytesIO()
        with zipfile.ZipFile(buffer, "w", zipfile.ZIP_DEFLATED, compresslevel=5) as archive:
            for name, data in {"[Content_Types].xml": content.encode(), **self._parts}.items():
                entry = zipfile.ZipInfo(name, LONG_AGO)
                # Pictures are compressed already.
                packed = name.endswith((".png", ".jpeg", ".gif"))
                entry.compress_type = zipfile.ZIP_STORED if packed else zipfile.ZIP_DEFLATED
                archive.writestr(entry, data)
        return buffer.getvalue()
