#!/usr/bin/env python3
"""Tells what a deck says and how it looks, for comparing it with its new design.

pptx_intake.py DECK.pptx -o FOLDER
pptx_intake.py PAGE.svg --project PROJECT --page-number N -o FOLDER
"""
import sys
from collections.abc import Sequence
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parent))

from dazlib.command import SUCCESS, Arguments, Failure, run  # noqa: E402


def main(words: Sequence[str]) -> int:
    arguments = Arguments(__doc__.splitlines()[0])
    arguments.add_argument("file", type=Path, help="the deck, or a page that is taken as the export would write it")
    arguments.add_argument("--project", type=Path, help="the project that the page belongs to")
    arguments.add_argument("--page-number", type=int, metavar="N", help="the place of the page in its deck, from 1")
    arguments.add_argument("-o", dest="folder", type=Path, required=True, metavar="FOLDER")
    given = arguments.parse_args(words)
    # Loaded only here, so that a damaged installation ends like every other failure.
    from dazlib.intake.write import take_in, take_in_page

    if (given.project is None) != (given.page_number is None):
        raise Failure("a page needs both --project and --page-number")
    if given.project is None:
        take_in(given.file, given.folder)
    elif given.page_number < 1:
        raise Failure("--page-number counts from 1")
    else:
        take_in_page(given.file, given.project, given.page_number, given.folder)
    return SUCCESS


if __name__ == "__main__":
    run(main, longest_seconds=110)
