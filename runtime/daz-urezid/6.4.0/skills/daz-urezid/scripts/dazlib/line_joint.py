"""What stands between two lines of one paragraph once it is no longer broken there."""
import re

from .fonts import EAST_ASIAN

_korean = re.compile("[\u1100-\u11ff\u3130-\u318f\ua960-\ua97f\uac00-\ud7ff]")


def joint(above: str, below: str) -> str:
    """Chinese and Japanese write without blanks, Koreans don't, and a hyphen already joins."""
    if not above or not below or above[-1].isspace() or below[0].isspace():
        return ""
    if above[-1] == "-" and above[-2:-1].isalpha() and below[0].isalpha():
        return ""
    return "" if _is_wide(above[-1]) and _is_wide(below[0]) else " "


def _is_wide(character: str) -> bool:
    return bool(EAST_ASIAN.match(character)) and not _korean.match(character) or character in "“”‘’…—"
