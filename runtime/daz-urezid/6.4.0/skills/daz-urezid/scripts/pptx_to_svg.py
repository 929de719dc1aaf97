#!/usr/bin/env python3
"""Turns a deck into pages on which its texts, cells and values can be changed.

pptx_to_svg.py DECK.pptx -o FOLDER --inheritance-mode both --roundtrip
"""
import sys
from collections.abc import Sequence
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parent))

from dazlib.command import SUCCESS, Arguments, run  # noqa: E402


def main(words: Sequence[str]) -> int:
    arguments = Arguments(__doc__.splitlines()[0])
    arguments.add_argument("deck", type=Path)
    arguments.add_argument("-o", dest="folder", type=Path, required=True, metavar="FOLDER")
    arguments.add_argument("--inheritance-mode", choices=["both"], default="both",
                           help="pages also show what layouts and masters draw")
    arguments.add_argument("--roundtrip", action="store_true", required=True,
                           help="make pages that svg_to_pptx.py --roundtrip writes back into the deck")
    given = arguments.parse_args(words)
    # Loaded only here, so that a damaged installation ends like every other failure.
    from dazlib.roundtrip.convert import convert

    convert(given.deck, given.folder)
    return SUCCESS


if __name__ == "__main__":
    run(main, longest_seconds=110)
