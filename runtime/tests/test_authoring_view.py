import tempfile
import unittest
from pathlib import Path

from .project import page
from .script import run_script


class AuthoringView(unittest.TestCase):
    def test_shows_the_page_with_the_frames_of_its_objects(self):
        folder = Path(self.enterContext(tempfile.TemporaryDirectory()))
        written = folder / "页 1.svg"
        written.write_text(page('<g id="reasons" data-pptx-bounds="60 140 520 300"><text>Why</text></g>'), "utf-8")
        self.assertEqual(run_script("svg_authoring_view.py", [written, "-o", folder / "view.html"]).returncode, 0)
        view = (folder / "view.html").read_text("utf-8")
        self.assertIn("<text>Why</text>", view)
        self.assertIn('<rect x="60" y="140" width="520" height="300" fill="none"', view)
        self.assertIn(">reasons</text>", view)
