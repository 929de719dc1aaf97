import unittest

from .converted import busy_seconds, convert, markdown
from .office_file import paragraph, word

HEADINGS = """
<w:style w:type="paragraph" w:styleId="Base"><w:name w:val="Base"/><w:pPr><w:outlineLvl w:val="0"/></w:pPr></w:style>
<w:style w:type="paragraph" w:styleId="Chapter"><w:name w:val="Chapter"/><w:basedOn w:val="Base"/>
  <w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr></w:style>
<w:style w:type="character" w:styleId="Secret"><w:rPr><w:vanish/></w:rPr></w:style>
"""
LISTS = """
<w:abstractNum w:abstractNumId="7">
  <w:lvl w:ilvl="0"><w:start w:val="3"/><w:numFmt w:val="decimal"/><w:lvlText w:val="%1."/></w:lvl>
  <w:lvl w:ilvl="1"><w:start w:val="1"/><w:numFmt w:val="lowerLetter"/><w:lvlText w:val="%1.%2)"/></w:lvl>
</w:abstractNum>
<w:abstractNum w:abstractNumId="8">
  <w:lvl w:ilvl="0"><w:numFmt w:val="bullet"/><w:lvlText w:val="o"/></w:lvl>
</w:abstractNum>
<w:num w:numId="1"><w:abstractNumId w:val="7"/></w:num><w:num w:numId="2"><w:abstractNumId w:val="8"/></w:num>
"""


def item(text: str, number: int, level: int = 0) -> str:
    return paragraph(text, f'<w:numPr><w:ilvl w:val="{level}"/><w:numId w:val="{number}"/></w:numPr>')


def run(text: str, properties: str = "") -> str:
    return f"<w:r><w:rPr>{properties}</w:rPr><w:t>{text}</w:t></w:r>"


class WordDocuments(unittest.TestCase):
    def test_headings_and_lists_have_the_numbers_that_people_see(self):
        chapter = '<w:pStyle w:val="Chapter"/>'
        body = [paragraph("Sales", chapter), item("north", 1, 1), item("south", 1, 1), paragraph("Costs", chapter),
                item("west", 1, 1), item("ships", 2), item("trains", 2)]  # fmt: skip
        text = markdown(self, "docx", word("".join(body), HEADINGS, LISTS))
        self.assertEqual(
            text,
            "# 3. Sales\n\n  - 3.a) north\n  - 3.b) south\n\n# 4. Costs\n\n  - 4.a) west\n- ships\n- trains\n",
        )

    def test_a_minus_begins_no_list(self):
        self.assertEqual(markdown(self, "docx", word(paragraph("- 5 % sales"))), "\\- 5 % sales\n")

    def test_only_what_people_see_is_read(self):
        box = "<w:txbxContent><w:p><w:r><w:t>in a box</w:t></w:r></w:p></w:txbxContent>"
        parts = {
            "kept": run("kept"),
            "inserted": f"<w:ins>{run('inserted')}</w:ins>",
            "linked": f"<w:hyperlink>{run('linked')}</w:hyperlink>",
            "controlled": f"<w:sdt><w:sdtContent>{run('controlled')}</w:sdtContent></w:sdt>",
            "in a box": "<w:r><mc:AlternateContent>"
            f'<mc:Choice Requires="wps"><w:drawing><wps:txbx>{box}</wps:txbx></w:drawing></mc:Choice>'
            f"<mc:Fallback><w:pict><v:textbox>{box}</v:textbox></w:pict></mc:Fallback></mc:AlternateContent></w:r>",
            "": f"<w:del><w:r><w:delText>deleted</w:delText></w:r></w:del><w:moveFrom>{run('moved')}</w:moveFrom>"
            + run("hidden", "<w:vanish/>") + run("secret", '<w:rStyle w:val="Secret"/>')
            + f"<w:sdt><w:sdtPr><w:showingPlcHdr/></w:sdtPr><w:sdtContent>{run('Click here')}</w:sdtContent></w:sdt>"
            + "<w:r><w:instrText>PAGE</w:instrText></w:r>",
        }  # fmt: skip
        text = markdown(self, "docx", word("".join(f"<w:p>{part}</w:p>" for part in parts.values()), HEADINGS))
        self.assertEqual(text, "\n\n".join(filter(None, parts)) + "\n")

    def test_a_deleted_end_joins_two_paragraphs(self):
        body = paragraph("The har", "<w:rPr><w:del/></w:rPr>") + paragraph("bour")
        self.assertEqual(markdown(self, "docx", word(body)), "The harbour\n")

    def test_notes_stand_at_the_end_of_their_chapter(self):
        note = '<w:p><w:r><w:t>Sales grew</w:t><w:footnoteReference w:id="5"/></w:r></w:p>'
        body = note + paragraph("More.") + paragraph("Costs", '<w:pStyle w:val="Base"/>')
        notes = f'<w:footnote w:id="5">{paragraph("Without ferries")}</w:footnote>'
        text = markdown(self, "docx", word(body, HEADINGS, footnotes=notes))
        self.assertEqual(text, "Sales grew[^1]\n\nMore.\n\n[^1]: Without ferries\n\n# Costs\n")

    def test_merged_cells_keep_the_others_in_their_columns(self):
        def cell(text: str, properties: str = "") -> str:
            return f"<w:tc><w:tcPr>{properties}</w:tcPr>{paragraph(text)}</w:tc>"

        rows = [
            cell("Region", '<w:vMerge w:val="restart"/>') + cell("Sales", '<w:gridSpan w:val="2"/>'),
            cell("not seen", "<w:vMerge/>") + cell("2024") + cell("2025"),
        ]
        body = f"<w:tbl>{''.join(f'<w:tr>{row}</w:tr>' for row in rows)}</w:tbl>"
        text = markdown(self, "docx", word(body))
        self.assertEqual(text, "| Region | Sales |  |\n| --- | --- | --- |\n|  | 2024 | 2025 |\n")

    def test_text_may_stand_in_a_web_page_within(self):
        page = "<html><head><title>No</title></head><body><h2>Sales</h2><p>They <b>grew</b>.</p><ul><li>north</li></ul>"
        text = markdown(self, "docx", word('<w:altChunk r:id="rId3"/>', aFChunk=page))
        self.assertEqual(text, "## Sales\n\nThey grew.\n\n- north\n")

    def test_hostile_ones_end_in_one_line(self):
        deep = "<w:ins>" * 60_000 + "</w:ins>" * 60_000
        many = paragraph("a") * 1_200_000
        for name, data in (("nested", word(deep)), ("too many", word(many)), ("cut off", word("")[:200])):
            with self.subTest(name):
                start = busy_seconds()
                converted = convert(self, "docx", data)
                self.assertEqual((converted.code, converted.complaint.count("\n")), (2, 1))
                self.assertLess(busy_seconds() - start, 10)
