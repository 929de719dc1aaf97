#!/usr/bin/env python3
"""Shows a page in a browser, with the frames of its objects drawn over it.

svg_authoring_view.py PAGE.svg -o PAGE.html
"""
import sys
from collections.abc import Sequence
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parent))

from dazlib.command import SUCCESS, Arguments, run  # noqa: E402


def main(words: Sequence[str]) -> int:
    arguments = Arguments(__doc__.splitlines()[0])
    arguments.add_argument("page", type=Path)
    arguments.add_argument("-o", dest="output", type=Path, required=True, metavar="PAGE.html")
    given = arguments.parse_args(words)
    # Loaded only here, so that a damaged installation ends like every other failure.
    from dazlib.authoring_view import write_view

    write_view(given.page, given.output)
    return SUCCESS


if __name__ == "__main__":
    run(main)
