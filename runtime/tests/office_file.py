"""Small Word documents and workbooks, from the XML that matters in them."""
import io
import zipfile
from collections.abc import Mapping

PACKAGE = "http://schemas.openxmlformats.org/package/2006"
OFFICE = "http://schemas.openxmlformats.org/officeDocument/2006/relationships"
WORD = (
    'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"'
    f' xmlns:r="{OFFICE}"'
    ' xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006"'
    ' xmlns:wps="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"'
    ' xmlns:v="urn:schemas-microsoft-com:vml"'
    ' xmlns:m="http://schemas.openxmlformats.org/officeDocument/2006/math"'
)
SHEET = f'xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main" xmlns:r="{OFFICE}"'


def package(main: str, parts: Mapping[str, str | bytes], links: Mapping[str, str]) -> bytes:
    """`links` gives the parts that the main one points to, each with its kind. Their ids are rId1, rId2 ..."""
    folder, name = main.split("/")
    relations = f'<Relationships xmlns="{PACKAGE}/relationships">{{}}</Relationships>'
    entry = f'<Relationship Id="rId{{}}" Type="{OFFICE}/{{}}" Target="{{}}"/>'
    links = "".join(entry.format(n, kind, target) for n, (target, kind) in enumerate(links.items(), 1))
    file = io.BytesIO()
    with zipfile.ZipFile(file, "w", zipfile.ZIP_DEFLATED) as archive:
        archive.writestr("[Content_Types].xml", f'<Types xmlns="{PACKAGE}/content-types"/>')
        archive.writestr("_rels/.rels", relations.format(entry.format(1, "officeDocument", main)))
        archive.writestr(f"{folder}/_rels/{name}.rels", relations.format(links))
        for part, content in parts.items():
            archive.writestr(f"{folder}/{part}", content)
    return file.getvalue()


def word(body: str, styles: str = "", numbering: str = "", **others: str | bytes) -> bytes:
    """`others` are further parts by kind, such as `footnotes`. Web pages are `aFChunk`."""
    parts = {"styles": ("styles", styles), "numbering": ("numbering", numbering)}
    parts |= {kind: (kind, content) for kind, content in others.items()}
    written = {
        f"{kind}.{'html' if kind == 'aFChunk' else 'xml'}": (
            content if kind == "aFChunk" else f"<w:{root} {WORD}>{content}</w:{root}>"
        )
        for kind, (root, content) in parts.items()
    }
    document = f"<w:document {WORD}><w:body>{body}</w:body></w:document>"
    links = {name: name.split(".")[0] for name in written}
    return package("word/document.xml", {"document.xml": document, **written}, links)


def paragraph(text: str, properties: str = "") -> str:
    return f"<w:p><w:pPr>{properties}</w:pPr><w:r><w:t>{text}</w:t></w:r></w:p>"


def workbook(sheets: Mapping[str, str], settings: str = "", styles: str = "", state: Mapping[str, str] = {}) -> bytes:
    """The rows of each sheet by its name, and those that are hidden with how."""
    listed = "".join(
        f'<sheet name="{name}" sheetId="{n}" r:id="rId{n}" state="{state.get(name, "visible")}"/>'
        for n, name in enumerate(sheets, 1)
    )
    parts = {f"sheet{n}.xml": f"<worksheet {SHEET}><sheetData>{rows}</sheetData></worksheet>"
             for n, rows in enumerate(sheets.values(), 1)}  # fmt: skip
    links = {**dict.fromkeys(parts, "worksheet"), "styles.xml": "styles"}
    main = f"<workbook {SHEET}><workbookPr {settings}/><sheets>{listed}</sheets></workbook>"
    parts |= {"workbook.xml": main, "styles.xml": f"<styleSheet {SHEET}>{styles}</styleSheet>"}
    return package("xl/workbook.xml", parts, links)


def row(*cells: str) -> str:
    return f"<row>{''.join(cells)}</row>"


def text(words: str) -> str:
    return f'<c t="inlineStr"><is><t>{words}</t></is></c>'
