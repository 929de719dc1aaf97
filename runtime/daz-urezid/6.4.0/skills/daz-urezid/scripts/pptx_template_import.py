#!/usr/bin/env python3
"""Reads a deck as the sample for a template: its look, and the words that the template must not hold.

pptx_template_import.py DECK.pptx [--manifest-only] -o FOLDER
"""
import sys
from collections.abc import Sequence
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parent))

from dazlib.command import SUCCESS, Arguments, run  # noqa: E402


def main(words: Sequence[str]) -> int:
    arguments = Arguments(__doc__.splitlines()[0])
    arguments.add_argument("deck", type=Path)
    arguments.add_argument("-o", dest="folder", type=Path, required=True, help="replaced as a whole")
    arguments.add_argument("--manifest-only", action="store_true", help="leave out the pictures")
    given = arguments.parse_args(words)
    # Loaded only here, so that a damaged installation ends like every other failure.
    from dazlib.template_import.write import import_template

    import_template(given.deck, given.folder, given.manifest_only)
    return SUCCESS


if __name__ == "__main__":
    run(main)
