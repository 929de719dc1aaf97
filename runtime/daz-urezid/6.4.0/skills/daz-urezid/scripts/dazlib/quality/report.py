"""The quality checker's reports, as the application reads them."""
from collections.abc import Sequence
from datetime import datetime, timezone
from pathlib import Path
from typing import Any, NamedTuple

from ..canvas import Canvas
from ..issue import Issue, category
from ..replaced_file import write_json


class Summary(NamedTuple):
    total: int
    """Pages examined."""
    errors: int
    warnings: int


def write_report(
    path: Path, target: Path, canvas: Canvas | None, summary: Summary, issues: Sequence[Issue], **more: Any
) -> None:
    write_json(path, {
        "schema_version": 1,
        "target": str(target),
        "canvas_format": canvas.name if canvas else None,
        "generated_at": datetime.now(timezone.utc).isoformat(timespec="milliseconds"),
        "summary": summary._asdict(),
        "categories": {
            "blocking": category(issue for issue in issues if issue.blocking),
            "introduced": category(issue for issue in issues if not issue.blocking),
        },
        **more,
    })
