"""What is wrong with a page, in the form that reports carry."""
from collections.abc import Iterable
from typing import Any, NamedTuple

RECOMMENDATION = "Converter recommendation: "
"""Begins every message about something that is drawn, but only approximately."""
RECOMMENDATION_SCOPE = "converter-canonical-form"

LONGEST_MESSAGE, LONGEST_SCOPE = 3500, 512


class Issue(NamedTuple):
    message: str
    scope: str
    blocking: bool = False
    """Blocking issues are errors; the others are warnings."""
    file: str | None = None
    """The bare name of the page, or none for the set of pages as a whole."""
    unreadable: str | None = None
    """Why nobody can make out a text, whatever it says: its colours, or the texts that lie on each other."""

    @property
    def is_recommendation(self) -> bool:
        return self.message.startswith(RECOMMENDATION)

    def record(self) -> dict[str, str]:
        """The application refuses a whole report for one message that is empty, too long or not on one line."""
        message = " ".join("".join(c if c.isprintable() else " " for c in self.message).split())
        record = {"message": _cut(message, LONGEST_MESSAGE) or "unknown", "scope": _cut(self.scope, LONGEST_SCOPE)}
        others = {"file": self.file, "unreadable": self.unreadable}
        return record | {name: value for name, value in others.items() if value}


def _cut(text: str, longest: int) -> str:
    """The application counts in UTF-16, where rare characters are two."""
    return text.encode("utf-16-le")[: 2 * longest].decode("utf-16-le", "ignore")


def recommendation(message: str) -> Issue:
    return Issue(RECOMMENDATION + message, RECOMMENDATION_SCOPE)


def category(issues: Iterable[Issue]) -> dict[str, Any]:
    """One category of a report, with a count that always equals its list."""
    records = [issue.record() for issue in issues]
    return {"count": len(records), "issues": records}
