"""What a slide shows otherwise than the page, and native tables and charts whose data can't be used."""
from collections.abc import Iterator

from ..issue import Issue
from .images import SCOPE as IMAGE
from .page import CheckedPage


def draws_as_written(page: CheckedPage) -> Iterator[Issue]:
    return (issue for issue in page.drawing.issues if issue.scope != IMAGE)
