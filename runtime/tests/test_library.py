import json
import unittest

from . import PACK
from .script import run_script

LIBRARY = PACK / "templates"
KINDS = {"brand": "brands", "style": "styles", "layout": "layouts", "deck": "decks"}
LARGEST_SPEC, LARGEST_PAGE = 5 << 10, 13 << 10
"""Four descriptions and three pages go into one prompt of 64 KiB."""


def templates():
    for kind, folder in KINDS.items():
        for name, about in json.loads((LIBRARY / folder / "index.json").read_bytes()).items():
            yield kind, name, about, LIBRARY / folder / name / "templates"


class Library(unittest.TestCase):
    """The templates that ship with the pack."""

    def test_offers_every_kind_in_prompts_size(self):
        found = list(templates())
        counts = {kind: sum(one == kind for one, *_ in found) for kind in KINDS}
        self.assertEqual(counts, {"brand": 2, "style": 3, "layout": 2, "deck": 3})
        for kind, name, about, folder in found:
            with self.subTest(name):
                spec = (folder / "design_spec.md").read_text("utf-8")
                self.assertTrue(spec.startswith(f"---\nkind: {kind}\n{kind}_id: {name}\n"))
                self.assertLessEqual(len(spec.encode()), LARGEST_SPEC)
                pages = sorted(folder.glob("*.svg"))
                self.assertLessEqual(max(page.stat().st_size for page in pages), LARGEST_PAGE)
                if "page_count" in about:
                    roles = dict.fromkeys(page.stem.split("_", 1)[1] for page in pages)
                    self.assertEqual((about["page_count"], about["page_types"]), (len(pages), list(roles)))

    def test_passes_the_check_without_a_word(self):
        for kind, name, _, folder in templates():
            with self.subTest(name):
                options = ["--format", "ppt169"] if kind in ("layout", "deck") else []
                ended = run_script("svg_quality_checker.py", [folder, "--template-mode", *options])
                count = len(list(folder.glob("*.svg")))
                self.assertEqual((ended.returncode, ended.stdout), (0, f"[OK] {count} pages checked\n"))

    def test_pages_drawn_on_it_have_no_faults_from_it(self):
        from dazlib.canvas import canvas_named
        from dazlib.drawing.media import Pictures
        from dazlib.quality.page_check import check_file
        from dazlib.roster import read_page

        for _, name, _, folder in templates():
            for page in sorted(folder.glob("*.svg")):
                with self.subTest(f"{name}/{page.name}"):
                    found = check_file(read_page(page), Pictures(folder.parent, folder), canvas_named("ppt169"))
                    self.assertEqual([issue.message for issue in found], [])
