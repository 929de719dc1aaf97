"""The check of a single page before it is taken into its project. Its name says nothing yet of number and role."""
from pathlib import Path

from ..canvas import Canvas
from ..command import Failure
from ..drawing.media import Pictures
from ..roster import read_page
from .page_check import check_file
from .report import Summary, write_report


def check_first_page(page: Path, canvas: Canvas, report: Path | None) -> Summary:
    if report is None:
        raise Failure("--stage first-page needs --json-output")
    folder = page.absolute().parent
    issues = check_file(read_page(page), Pictures(folder.parent, folder), canvas)
    # This summary counts pages: one with errors, or else one with warnings.
    errors = int(any(issue.blocking for issue in issues))
    summary = Summary(1, errors, int(bool(issues) and not errors))
    write_report(report, page, canvas, summary, issues, stage="first-page")
    return summary
