"""Numbers as charts write them, and the office format that writes them alike."""
import re
from collections.abc import Iterable

_number = re.compile(r"([^\d+\-−.]*)([-−+]?)(\d{1,3}(?:,\d{3})+|\d+)(?:\.(\d+))?([^\d]*)")


def value_in(text: str) -> float | None:
    """The number that a label shows, whatever unit stands around it."""
    match = _number.fullmatch(text.strip())
    if not match:
        return None
    value = float(f"{match[3].replace(',', '')}.{match[4] or 0}")
    return -value if match[2] in ("-", "−") else value


def format_of(labels: Iterable[tuple[str, float]]) -> str | None:
    """The one number format that turns each value into its label; None when there is none."""
    found = None
    for text, value in labels:
        match = _number.fullmatch(text.strip())
        if not match:
            return None
        digits = len(match[4] or "")
        if abs((value_in(text) or 0.0) - round(value, digits)) > 0.5001 * 10**-digits:
            return None
        grouped = "#,##0" if "," in match[3] else "0"
        code = f"{quoted(match[1])}{grouped}{'.' + '0' * digits if digits else ''}{quoted(match[5])}"
        if found is not None and code.replace("#,##0", "0") != found.replace("#,##0", "0"):
            return None
        # One label with a thousands separator decides for all.
        found = code if found is None or "#,##0" in code else found
    return found


def quoted(text: str) -> str:
    """Text as it stands in a number format."""
    return f'"{text.replace(chr(34), "")}"' if text else ""
