"""The quality checker as a process: its reports, its exit codes, and what hostile pages do to it."""
import hashlib
import json
import os
import unittest
from concurrent.futures import ThreadPoolExecutor
from unittest.mock import patch

from . import HERE
from .project import Project
from .quality_checker import CHECKER, GENERATED, check_page, check_project, module, sound_page

SAMPLES = sorted((HERE / "pages").iterdir())

FAULTY = sound_page(module('<path d="M0 0h9v9z"/>', "0 0 9") + '<path id="module"/>')
"""With two errors."""
PALE = sound_page('<text x="100" y="200" fill="#999999">loose</text>')
"""With two warnings."""

MILLION = 1_000_000
ATTRIBUTES = " ".join(f'a{i}=""' for i in range(MILLION // 10))
WAY_OUT = "../images/%2e%2e/%2e%2e/%2e%2e/%2e%2e/etc/passwd"
HOSTILE = {
    "a file as entity": (
        '<!DOCTYPE svg [<!ENTITY a SYSTEM "secret.txt">]>' + sound_page("<text>&a;</text>"), "document types"),
    "a page of 11 MB": (sound_page(f"<desc>{'long ' * (11 * MILLION // 5)}</desc>"), "larger than 10 MiB"),
    "a path of 100,000 lines": (sound_page(f'<path d="M0 0{" l1 1" * (MILLION // 10)}"/>'), "more than 50000 segments"),
    "100,000 groups in each other": (sound_page("<g>" * (MILLION // 10) + "</g>" * (MILLION // 10)), "depth"),
    "countless attributes": (sound_page(f"<g {ATTRIBUTES}/>"), "attributes"),
    "a way out of the project": (sound_page(f'<image width="9" height="9" href="{WAY_OUT}"/>'), "outside the project"),
}


class FinalCheck(unittest.TestCase):
    def test_a_sound_project_passes_with_a_report_of_exactly_its_pages(self):
        project = Project(self)
        pages = {name: sound_page(f"<desc>{name}</desc>") for name in ("01_cover.svg", "2_toc.svg", "10_ending.svg")}
        for name in reversed(pages):
            project.write(f"svg_output/{name}", pages[name].encode())
        for name in (".page-preflight-0.svg", "notes.svg", "03_Content.svg", "04_content.svg.bak"):
            project.write(f"svg_output/{name}", b"no page")
        result, report = check_project(project)
        self.assertEqual((0, ""), (result.returncode, result.stderr))
        self.assertEqual({"total": 3, "errors": 0, "warnings": 0}, json.loads(result.stdout))
        self.assertEqual(str(project.path), report["target"])
        self.assertEqual({"count": 0, "issues": []}, report["categories"]["blocking"])
        marks = report["source_fingerprint"]
        self.assertEqual((3, list(pages)), (marks["file_count"], [file["file"] for file in marks["files"]]))
        told = "".join(f"{name}\0{hashlib.sha256(page.encode()).hexdigest()}\0" for name, page in pages.items())
        self.assertEqual(hashlib.sha256(told.encode()).hexdigest(), marks["digest"])

    def test_issues_are_counted_one_by_one_and_unreadable_pages_stay_in_the_count(self):
        result, report = check_project(Project(self, FAULTY, "\xff<svg", PALE))
        self.assertEqual(1, result.returncode)
        self.assertEqual({"total": 3, "errors": 3, "warnings": 2}, report["summary"])
        self.assertEqual(3, report["source_fingerprint"]["file_count"])
        for severity, pages in (("blocking", "112"), ("introduced", "33")):
            found = report["categories"][severity]
            self.assertEqual(len(pages), found["count"])
            self.assertEqual([f"0{page}_content.svg" for page in pages], [issue["file"] for issue in found["issues"]])

    def test_a_page_that_can_not_be_opened_is_an_error_of_that_page(self):
        project = Project(self, sound_page(), sound_page())

        def guarded(path, *how):
            if path.name.startswith("02"):
                raise PermissionError(13, "Permission denied", str(path))
            return open(path, *how)

        # The right to read is no hindrance for those who may do everything, as tests often run.
        with patch("dazlib.roster.open", guarded, create=True):
            result, report = check_project(project)
            export = project.export()
        issue, = report["categories"]["blocking"]["issues"]
        self.assertEqual((1, "02_content.svg"), (result.returncode, issue["file"]))
        self.assertEqual({"total": 2, "errors": 1, "warnings": 0}, report["summary"])
        self.assertEqual((2, "02_content.svg: the file can't be opened\n"), (export.returncode, export.stderr))

    def test_a_project_without_pages_has_one_error_that_names_no_page(self):
        project = Project(self)
        (project.path / "svg_output").mkdir(parents=True)
        result, report = check_project(project)
        self.assertEqual((1, 0), (result.returncode, report["summary"]["total"]))
        issue, = report["categories"]["blocking"]["issues"]
        self.assertEqual(("manifest", None), (issue["scope"], issue.get("file")))

    def test_a_deck_bears_the_fingerprint_of_the_checked_pages(self):
        project = Project(self, sound_page())
        _, checked = check_project(project)
        self.assertEqual(0, project.export().returncode)
        self.assertEqual(checked["source_fingerprint"], project.report()["source"]["fingerprint"])

    def test_the_sample_projects_hold_no_errors(self):
        report = Project(self).write("report.json", b"")
        for sample in SAMPLES:
            canvas = sample.name.partition("-")[0]
            options = ("--json-output", report, "--format", canvas, "--stage", "final", GENERATED)
            result = Project(self).run(CHECKER, *options, sample)
            with self.subTest(sample.name):
                self.assertEqual(0, result.returncode)
                found = json.loads(report.read_text(encoding="utf-8"))
                self.assertEqual([], found["categories"]["blocking"]["issues"])

    def test_hostile_pages_end_in_a_message(self):
        project = Project(self, *(text for text, _ in HOSTILE.values()))
        project.write("svg_output/secret.txt", b"the secret")
        result, report = check_project(project)
        self.assertEqual((1, ""), (result.returncode, result.stderr))
        told = {issue["file"]: issue["message"] for issue in reversed(report["categories"]["blocking"]["issues"])}
        for number, (name, (_, message)) in enumerate(HOSTILE.items(), 1):
            with self.subTest(name):
                self.assertIn(message, told[f"{number:02}_content.svg"])
        self.assertNotIn("the secret", json.dumps(report))


    def test_style_rules_without_end_come_to_an_end(self):
        from dazlib.svg import stylesheet
        from dazlib.svg.document import Document

        page = sound_page(f"<style>{'g * { fill: red } ' * 100}</style><g>{'<path/>' * 100}</g>")
        with patch.object(stylesheet, "MAX_COMPARISONS", 1000):
            fills = [placed.style.get("fill") for placed in Document(page.encode()).placed()]
        self.assertEqual({"red", None}, set(fills[-100:]))


class FirstPageCheck(unittest.TestCase):
    def test_its_summary_counts_the_page_once(self):
        project = Project(self)
        for text, errors, warnings in ((sound_page(), 0, 0), (PALE, 0, 1), (FAULTY, 1, 0), ("<svg", 1, 0)):
            with self.subTest(text):
                page = project.write("svg_output/.page-preflight-7.svg", text.encode())
                result, report = check_page(project, page)
                self.assertEqual((errors, "", ""), (result.returncode, result.stdout, result.stderr))
                self.assertEqual(str(page), report["target"])
                self.assertEqual({"total": 1, "errors": errors, "warnings": warnings}, report["summary"])
                files = {issue["file"] for found in report["categories"].values() for issue in found["issues"]}
                self.assertLessEqual(files, {page.name})


class CommandLine(unittest.TestCase):
    def test_what_it_can_t_do_ends_with_2_and_one_line(self):
        project = Project(self, sound_page())
        final, first = ((GENERATED, "--stage", stage) for stage in ("final", "first-page"))
        missing, wide = project.path / "missing", ("--format", "ppt169")
        calls = (
            (), (project.path, "--unknown-mode"), (project.path, GENERATED, "--stage", "second-page", *wide),
            (project.path, *final), (project.path, *final, "--format", "a4"), (missing, *final, *wide),
            (project.path, *first, *wide), (missing, *first, *wide, "--json-output", project.path / "report.json"),
        )
        with ThreadPoolExecutor() as processes:
            results = list(processes.map(lambda words: project.run(CHECKER, *words), calls))
        for words, result in zip(calls, results):
            with self.subTest(words=[os.path.basename(word) for word in words]):
                self.assertEqual((2, ""), (result.returncode, result.stdout))
                self.assertRegex(result.stderr, r"\A.+\n\Z")
        self.assertEqual(["svg_output"], [path.name for path in project.path.iterdir()])
