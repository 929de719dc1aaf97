"""The final check of a project: all of its pages, with the fingerprint by which a deck is known to come from them."""
from pathlib import Path

from ..canvas import Canvas
from ..drawing.media import Pictures
from ..fingerprint import fingerprint
from ..issue import Issue
from ..roster import PAGE_FOLDER, read_roster
from .page_check import check_file
from .report import Summary, write_report

REPORT = Path("validation", "svg_quality_report.json")


def check_project(project: Path, canvas: Canvas, report: Path | None) -> Summary:
    pages = read_roster(project)
    pictures = Pictures(project, project / PAGE_FOLDER)
    issues = [issue for page in pages for issue in check_file(page, pictures, canvas)]
    if not pages:
        issues = [Issue(f"the project has no pages in {PAGE_FOLDER}", "manifest", blocking=True)]
    errors = sum(issue.blocking for issue in issues)
    summary = Summary(len(pages), errors, len(issues) - errors)
    write_report(report or project / REPORT, project, canvas, summary, issues,
                 stage="final", source_fingerprint=fingerprint(pages))
    return summary
