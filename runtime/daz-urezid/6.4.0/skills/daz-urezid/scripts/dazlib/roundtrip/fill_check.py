"""Whether new texts fit into their places, before a deck is written.

The application knows by its wording that a text is too wide, and lets people accept that: the words below stay as they
are. It asks them only about texts that are much longer than the old ones, so others are never more than a warning.
"""
from collections.abc import Iterator, Sequence
from pathlib import Path

from ..command import Failure
from ..issue import Issue
from ..quality.report import Summary, write_report
from ..quality.wording import quoted
from ..reading.deck import Deck, read_deck
from .marked import Marked, marked_things
from .page_changes import changes_of
from .room import room_of
from .text_edit import lines_of
from .text_room import Excess, excess, is_reckoned
from .workspace import OutputPage, Workspace

SHORT_ENOUGH, GROWTH = 40, 1.6
"""The plan's check asks about texts that are longer than both."""


def check_workspace(folder: Path, report: Path) -> Summary:
    workspace = Workspace(folder)
    source = read_deck(workspace.source)
    issues = [issue for page in workspace.output for issue in _page_issues(workspace, source, page)]
    errors = sum(issue.blocking for issue in issues)
    summary = Summary(len(workspace.output), errors, len(issues) - errors)
    write_report(report, folder, None, summary, issues, stage="roundtrip")
    return summary


def _page_issues(workspace: Workspace, source: Deck, page: OutputPage) -> Iterator[Issue]:
    converted, drawn = workspace.converted[page.source - 1], workspace.page(page.file)
    if drawn.sha256 == converted.sha256:
        return
    try:
        changes = changes_of(drawn, converted)
    except Failure as fault:
        yield Issue(str(fault), "roundtrip", blocking=True, file=page.file)
        return
    slide = source.slide(page.source)
    for mark in marked_things(slide):
        texts = changes.texts.get(mark.ref)
        if not texts or not is_reckoned(mark.thing):
            continue
        if found := excess(mark.thing, texts, room_of(source, slide, mark.thing)):
            yield Issue(_message(mark, texts, found), "text-bounds", _was_asked(mark, texts), page.file)


def _was_asked(mark: Marked, texts: Sequence[str]) -> bool:
    old = "\n".join(line.text for line in lines_of(mark.thing.text)).strip()
    return _length("\n".join(texts)) > max(SHORT_ENOUGH, GROWTH * _length(old))


def _length(text: str) -> int:
    """As the application counts."""
    return len(text.encode("utf-16-le")) // 2


def _message(mark: Marked, texts: Sequence[str], found: Excess) -> str:
    return (
        f"<text> {quoted(' '.join(texts))} overflow horizontal {found.percent:.1f}% exceeds owning frame {mark.ref}"
        f" data-pptx-frame on the horizontal axis: estimated {found.needed:.0f} px, available {found.available:.0f} px;"
        " shorten or reflow the edited text, or enlarge its owning frame"
    )
