import re
import tempfile
import unittest
from pathlib import Path

from .script import run_script
from .test_quality_rules import PNG

ROOT = (
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1280 720" data-pptx-page-role="content" data-pptx-master="m"'
    ' data-pptx-master-name="M" data-pptx-layout="l" data-pptx-layout-name="L">'
)
TITLE = (
    '<g id="title" data-pptx-placeholder="title" data-pptx-bounds="60 40 900 60"><text id="t" x="60" y="84"'
    ' font-family="Arial" font-size="36" fill="#111111" data-pptx-carrier="true">Title</text></g>'
)
SPEC = "---\nkind: deck\ndeck_id: ours\ncanvas_format: ppt169\n---\n# Ours\n"
FINDING = re.compile(r"\[[a-z][a-z0-9_]*\]\s+(.+)")
"""What the application takes for one."""


def holder(kind: str, content: str) -> str:
    return f'<g id="main" data-pptx-placeholder="{kind}" data-pptx-bounds="60 120 900 400">{content}</g>'


class TemplateMode(unittest.TestCase):
    def check(self, *pages: str, spec: str = SPEC) -> tuple[int, list[str]]:
        folder = Path(self.enterContext(tempfile.TemporaryDirectory())) / "草稿" / "templates"
        folder.mkdir(parents=True)
        if spec:
            (folder / "design_spec.md").write_text(spec, "utf-8")
        for number, page in enumerate(pages, 1):
            (folder / f"{number:02}_content.svg").write_text(page, "utf-8")
        ended = run_script("svg_quality_checker.py", [folder, "--template-mode", "--format", "ppt169"])
        self.assertEqual(ended.stderr, "")
        return ended.returncode, ended.stdout.splitlines()

    def test_faults_that_the_application_repairs_have_their_wording(self):
        rect = '<rect id="r" x="60" y="120" width="900" height="400" fill="#EEEEEE" data-pptx-carrier="true"/>'
        text = '<text id="b" x="60" y="160" font-size="20" data-pptx-carrier="true">Words</text>'
        loose = '<g id="a"><rect id="r" x="1" y="1" width="9" height="9" fill="#111111"/></g>'
        for content, message in (
            (holder("picture", rect), "01_content.svg: main picture placeholder must be declared with one direct <image>,"
             " crop <svg>, or exact clipped-picture effect carrier"),
            (holder("quote", text), "01_content.svg: main has unsupported data-pptx-placeholder='quote'"),
            (holder("chart", '<g id="c" data-pptx-carrier="true" data-pptx-replace-with="chart"><rect id="r" x="60"'
             ' y="120" width="9" height="9" fill="#111111"/></g>'), "Invalid data-pptx-replace-with marker on"
             " 01_content.svg #c: PPTX chart replacement marker requires JSON metadata"),
            (loose, "Detected 1 visible root-level <g> module(s) without explicit data-pptx-bounds"),
        ):  # fmt: skip
            with self.subTest(message):
                code, lines = self.check(f"{ROOT}{TITLE}{content}</svg>")
                self.assertEqual((code, lines[0]), (1, "Errors (1):"))
                self.assertEqual(FINDING.fullmatch(lines[1])[1], message)

    def test_what_pages_would_inherit_is_an_error_and_what_depends_on_their_words_a_warning(self):
        named = '<rect id="r" x="0" y="600" width="1280" height="9" fill="rebeccapurple"/>'
        long = TITLE.replace("Title", "A title that is much too long for the page " * 3)
        self.assertRegex("\n".join(self.check(f"{ROOT}{TITLE}{named}</svg>")[1]), r"^Errors \(1\):\n\[paint\] 01_content")
        code, lines = self.check(f"{ROOT}{long}</svg>")
        self.assertEqual(code, 0)
        self.assertIn("Warnings (2):", lines)
        self.assertRegex("\n".join(lines), r"\[text_bounds\] 01_content.svg: ")

    def test_words_that_nobody_can_read_are_an_error(self):
        white = TITLE.replace("#111111", "#FFFFFF")
        pale, red = (TITLE.replace("#111111", color) for color in ("#94A3B8", "#FF0000"))
        ground = '<{} id="g" x="0" y="0" width="1280" height="720" {}/>'
        fade = '<defs><linearGradient id="f"><stop stop-color="#FFFFFF"/><stop offset="1"/></linearGradient></defs>'
        complaint = '[contrast] 01_content.svg: text "Title" has contrast 1.0 on its background #FFFFFF: make it darker'
        for promise, content, errors in (
            ("white on the empty slide", white, [complaint]),
            ("white on a white form", ground.format("rect", 'fill="#FFFFFF"') + white, [complaint]),
            ("pale, but to be read", pale, []),
            ("red on a blue that is as bright", ground.format("rect", 'fill="#4F81BD"') + red, []),
            ("white on blue", ground.format("rect", 'fill="#1E3A8A"') + white, []),
            ("white on a gradient", fade + ground.format("rect", 'fill="url(#f)"') + white, []),
            ("white on a veil", ground.format("rect", 'fill="#000000" fill-opacity="0.5"') + white, []),
            ("white on a picture", ground.format("image", f'preserveAspectRatio="none" href="{PNG}"') + white, []),
            ("white with an outline", white.replace("<text", '<text stroke="#111111"'), []),
        ):
            with self.subTest(promise):
                found = [line for line in self.check(f"{ROOT}{content}</svg>")[1] if line.startswith("[contrast]")]
                self.assertEqual(found, errors)

    def test_a_folder_without_description_or_pages_is_refused(self):
        self.assertEqual(self.check(f"{ROOT}{TITLE}</svg>", spec="")[1][1], "[spec] design_spec.md is missing")
        self.assertEqual(self.check()[1][1], "[structure] the template has no SVG pages")
        self.assertEqual(self.check("<svg>")[0], 1)
