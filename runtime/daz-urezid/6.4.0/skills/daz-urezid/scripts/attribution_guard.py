#!/usr/bin/env python3
"""Holds (exit code 0) when the pack still carries its licence and SKILL.md names it."""
import sys
from collections.abc import Sequence
from pathlib import Path

SCRIPTS = Path(__file__).resolve().parent
sys.path.insert(0, str(SCRIPTS))

from dazlib.command import SUCCESS, Arguments, Failure, run  # noqa: E402


def main(words: Sequence[str]) -> int:
    Arguments(__doc__).parse_args(words)
    licence, skill = ((SCRIPTS.parent / name).read_text(encoding="utf-8").strip() for name in ("LICENSE", "SKILL.md"))
    if not licence or licence.splitlines()[0] not in skill:
        raise Failure("the licence of the skill pack is missing or not named in SKILL.md")
    return SUCCESS


if __name__ == "__main__":
    run(main)
