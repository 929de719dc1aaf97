#!/usr/bin/env python3
"""Looks through a finished deck and prints what may go wrong with it as JSON.

pptx_delivery_check.py DECK.pptx
"""
import json
import sys
from collections.abc import Sequence
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parent))

from dazlib.command import SUCCESS, Arguments, run  # noqa: E402


def main(words: Sequence[str]) -> int:
    arguments = Arguments(__doc__.splitlines()[0])
    arguments.add_argument("deck", type=Path)
    given = arguments.parse_args(words)
    # Loaded only here, so that a damaged installation ends like every other failure.
    from dazlib.delivery.check import check_delivery

    print(json.dumps(check_delivery(given.deck), ensure_ascii=False))
    return SUCCESS


if __name__ == "__main__":
    run(main, longest_seconds=110)
