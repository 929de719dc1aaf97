"""Numbers as charts write them, and the office format that writes them alike."""
import re
from collections.abc import Sequence
from typing import NamedTuple

_number = re.compile(r"([^\d+\-−.]*)([-−+]?)(\d{1,3}(?:,\d{3})+|\d+)(?:\.(\d+))?([^\d]*)")


class Unit(NamedTuple):
    """What a sign behind a number can make of it."""

    size: float
    code: str
    """What stands behind the digits in an office format."""


PLAIN = Unit(1.0, "")
UNITS = {"%": Unit(0.01, ""), "k": Unit(1e3, ","), "m": Unit(1e6, ",,"), "bn": Unit(1e9, ",,,")}


class WrittenNumber(NamedTuple):
    before: str
    has_plus: bool
    value: float
    digits: int
    """Behind the point."""
    grouped: bool
    behind: str

    def shows(self, value: float, unit: Unit) -> bool:
        """Whether `value`, rounded, is written so."""
        return abs(self.value * unit.size - value) <= 0.5001 * unit.size * 10**-self.digits

    def format(self, unit: Unit) -> str:
        digits = f"{'#,##0' if self.grouped else '0'}{'.' + '0' * self.digits if self.digits else ''}{unit.code}"
        # A bare sign for per cent counts in hundredths; a quoted one is just a sign.
        behind = self.behind if unit == UNITS["%"] else quoted(self.behind)
        code = quoted(self.before) + digits + behind
        return f"+{code};-{code};{code}" if self.has_plus else code


def written_number(text: str) -> WrittenNumber | None:
    match = _number.fullmatch(text.strip())
    if not match:
        return None
    value = float(f"{match[3].replace(',', '')}.{match[4] or 0}")
    signed = -value if match[2] in ("-", "−") else value
    return WrittenNumber(match[1], match[2] == "+", signed, len(match[4] or ""), "," in match[3], match[5])


def units_of(texts: Sequence[str]) -> list[Unit]:
    """In which units the numbers in labels may be meant: "12 m" are millions or metres."""
    numbers = [number for text in texts if (number := written_number(text))]
    signs = {number.behind.strip().lower() for number in numbers}
    return [PLAIN, *(UNITS[sign] for sign in signs if sign in UNITS)]


def format_of(labels: Sequence[tuple[str, float]], unit: Unit = PLAIN) -> str | None:
    """The one number format that turns each value into its label; None when there is none."""
    numbers = [written_number(text) for text, _ in labels]
    if not all(number and number.shows(value, unit) for number, (_, value) in zip(numbers, labels)):
        return None
    # One label with a thousands separator decides for all, and so does one with a plus.
    grouped, has_plus = (any(column) for column in zip(*((number.grouped, number.has_plus) for number in numbers)))
    if has_plus and any(number.value > 0 and not number.has_plus for number in numbers):
        return None
    codes = {number._replace(grouped=grouped, has_plus=has_plus).format(unit) for number in numbers}
    return codes.pop() if len(codes) == 1 else None


def quoted(text: str) -> str:
    """Text as it stands in a number format."""
    return f'"{text.replace(chr(34), "")}"' if text else ""
