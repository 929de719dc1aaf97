import unittest

from . import PACK
from .deck import Deck
from .project import Project
from .quality_checker import check_project


class Skill(unittest.TestCase):
    """The pack's instructions, from which models learn to write pages."""

    def test_the_page_that_it_shows_keeps_all_rules_and_becomes_what_it_promises(self):
        instructions = (PACK / "SKILL.md").read_text(encoding="utf-8")
        project = Project(self, instructions.split("```svg\n")[1].split("```")[0])
        _, report = check_project(project)
        self.assertEqual([issues["issues"] for issues in report["categories"].values()], [[], []])
        self.assertEqual(project.export().returncode, 0)
        self.assertEqual(project.report()["status"], "passed")
        deck = Deck((project.path / ".workflow-staging" / "export-v001.pptx").read_bytes())
        self.assertEqual(deck.find("//p:ph/@type"), ["title", "sldNum"])
        self.assertEqual(deck.find("//a:buChar/@char"), ["•"] * 3)
        self.assertEqual(deck.find("//a:br"), [])
        self.assertEqual(deck.find("//p:graphicFrame/p:nvGraphicFramePr/p:cNvPr/@name"), ["Chart: Service, M€"])
        # Nothing of the chart's drawing is left beside it.
        self.assertEqual(len(deck.find("/p:sld/p:cSld/p:spTree/*[*/p:cNvPr]")), 4)
        self.assertIn("Begin with the customer", "".join(deck.part("ppt/notesSlides/notesSlide1.xml").itertext()))
