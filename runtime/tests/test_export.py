import os
import signal
import subprocess
import sys
import unittest
from unittest.mock import patch

from . import HERE, SCRIPTS
from .deck import NAMES, Deck
from .project import Project, deck_of, page
from .script import run_apart

RECTANGLE = '<g id="module" data-pptx-bounds="0 0 50 50"><rect width="50" height="50" fill="#FF0000"/></g>'


class Export(unittest.TestCase):
    def test_gives_a_deck_and_a_report_that_agree(self):
        project = Project(self, page(RECTANGLE), page(RECTANGLE, role="ending"))
        result = project.export()
        self.assertEqual((result.returncode, result.stdout, result.stderr), (0, "", ""))
        deck = project.path / ".workflow-staging" / "export-v001.pptx"
        report = project.report()
        self.assertEqual(report["status"], "passed")
        self.assertEqual(report["output"], {"path": str(deck), "bytes": deck.stat().st_size})
        self.assertEqual(report["source"]["svg_slide_count"], 2)
        self.assertEqual(report["package"]["slides"], 2)
        self.assertEqual(report["source"]["fingerprint"], report["quality"]["source_fingerprint"])
        self.assertRegex(report["source"]["fingerprint"]["digest"], "^[0-9a-f]{64}$")
        self.assertEqual(list(Deck(deck.read_bytes()).faults()), [])

    def test_takes_only_numbered_pages_in_the_order_of_their_numbers(self):
        project = Project(self)
        for name in ("10_ending", "2_content", "1_cover", ".page-preflight-1", "notes", "03_Content"):
            project.write(f"svg_output/{name}.svg", page(f"<text>{name}</text>").encode())
        os.symlink("1_cover.svg", project.path / "svg_output" / "04_link.svg")
        self.assertEqual(project.export().returncode, 0)
        deck = Deck((project.path / ".workflow-staging" / "export-v001.pptx").read_bytes())
        self.assertEqual([deck.paragraphs(n) for n in (1, 2, 3)], [["1_cover"], ["2_content"], ["10_ending"]])
        self.assertEqual(project.report()["source"]["fingerprint"]["file_count"], 3)

    def test_says_in_one_line_why_no_deck_was_written(self):
        empty, broken = Project(self), Project(self, "<svg")
        (empty.path / "svg_output").mkdir(parents=True)
        output = empty.path / "deck.pptx"
        for project, words, reason in (
            (empty, ("--quick-generate", "-o", output), "no pages"),
            (broken, ("--quick-generate", "-o", output), "01_content.svg: "),
            (empty, ("--quick-generate", "-o", output, "--fast"), "unrecognized"),
            (empty, ("-o", output), "required"),
            (empty, ("--quick", "-o", output), "required"),
        ):
            with self.subTest(reason=reason):
                result = project.run("svg_to_pptx.py", project.path, *words)
                self.assertEqual((result.returncode, result.stdout), (2, ""))
                self.assertIn(reason, result.stderr)
                self.assertEqual(result.stderr.count("\n"), 1)
                self.assertFalse(output.exists())

    def test_what_a_killed_export_leaves_bears_the_name_of_its_deck(self):
        from dazlib.export import export_project

        project = Project(self, page(RECTANGLE))
        deck = project.path / ".workflow-staging" / "export-v001.pptx"

        def export_until_killed() -> None:
            # The worst moment: everything is written, and nothing has its final name yet.
            with patch("os.replace", lambda *_: os.kill(os.getpid(), signal.SIGKILL)):
                export_project(project.path, deck)

        self.assertEqual(run_apart(export_until_killed), -signal.SIGKILL)
        left = [file.name for file in deck.parent.iterdir()]
        self.assertEqual((len(left), deck.exists()), (1, False))
        self.assertIn(deck.name, left[0])

    def test_a_missing_picture_is_an_issue_and_the_rest_of_the_page_is_there(self):
        project = Project(self, page('<image href="../images/gone.png" width="9" height="9"/><text>Still here</text>'))
        self.assertEqual(project.export().returncode, 0)
        blocking = project.report()["quality"]["categories"]["blocking"]
        self.assertEqual(blocking["count"], 1)
        self.assertEqual(blocking["issues"][0]["file"], "01_content.svg")
        self.assertIn("../images/gone.png", blocking["issues"][0]["message"])

    def test_speaker_notes_come_from_the_file_with_the_name_of_the_page(self):
        project = Project(self, page(RECTANGLE), page(RECTANGLE))
        project.write("notes/02_content.md", "先问好\nThen begin".encode())
        project.export()
        deck = Deck((project.path / ".workflow-staging" / "export-v001.pptx").read_bytes())
        self.assertEqual(list(deck.faults()), [])
        self.assertIn("先问好", "".join(deck.part("ppt/notesSlides/notesSlide2.xml").itertext()))
        self.assertNotIn("ppt/notesSlides/notesSlide1.xml", deck.names)

    def test_a_damaged_installation_is_no_finding_about_pages(self):
        for script in ("svg_to_pptx.py", "svg_quality_checker.py"):
            words = (
                "--quick-generate",
                *(("-o", "a.pptx") if "to" in script else ("--stage", "final", "--format", "ppt169")),
            )
            # Without the folder of installed packages there is no reader of XML.
            command = [sys.executable, "-S", "-B", SCRIPTS / script, HERE, *words]
            result = subprocess.run(command, capture_output=True, text=True)
            self.assertEqual((result.returncode, result.stderr.count("\n")), (2, 1))

    def test_attribution_holds(self):
        self.assertEqual(Project(self).run("attribution_guard.py").returncode, 0)


class Pages(unittest.TestCase):
    """The pages whose likeness developers measure with likeness.py."""

    def test_every_page_becomes_a_valid_slide_and_always_the_same_one(self):
        from dazlib.export import export_project

        for folder in sorted((HERE / "pages").iterdir()):
            with self.subTest(folder.name):
                project = Project(self)
                for file in folder.glob("*/*"):
                    project.write(f"{file.parent.name}/{file.name}", file.read_bytes())
                decks = []
                for name in ("first.pptx", "second.pptx"):
                    export_project(project.path, project.path / name)
                    decks.append((project.path / name).read_bytes())
                self.assertEqual(list(Deck(decks[0]).faults()), [])
                self.assertEqual(decks[0], decks[1])
                self.assertEqual(project.report("first")["quality"]["categories"]["blocking"]["issues"], [])

    def test_the_background_of_most_slides_is_that_of_the_master(self):
        dark = '<rect width="1280" height="720" fill="#102030"/>'
        deck = deck_of(self, dark + '<rect width="5" height="5"/>', dark, "<text>Paper</text>")
        # It can't be dragged away, and nothing of the drawing is left in its place.
        self.assertEqual(len(deck.find("//p:sp")), 1)
        master = deck.part("ppt/slideMasters/slideMaster1.xml").find(".//p:bg", NAMES)
        self.assertEqual(deck.colors(master), ["102030"])
        grounds = [[deck.colors(ground) for ground in deck.find("//p:bg", slide)] for slide in (1, 2, 3)]
        self.assertEqual(grounds, [[], [], [["FFFFFF"]]])
