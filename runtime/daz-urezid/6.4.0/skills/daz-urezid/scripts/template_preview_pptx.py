#!/usr/bin/env python3
"""Writes a deck from the pages of a template, with its placeholders.

template_preview_pptx.py WORKSPACE --native-charts-and-tables
"""
import sys
from collections.abc import Sequence
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parent))

from dazlib.command import FAILURE, SUCCESS, Arguments, run  # noqa: E402


def main(words: Sequence[str]) -> int:
    arguments = Arguments(__doc__.splitlines()[0])
    arguments.add_argument("workspace", type=Path, help="holds the pages in templates")
    arguments.add_argument("--native-charts-and-tables", action="store_true", help="always done")
    given = arguments.parse_args(words)
    # Loaded only here, so that a damaged installation ends like every other failure.
    from dazlib.template_preview import preview_template

    faults = preview_template(given.workspace)
    if faults:
        # The application reads the faults from here, as it does those of a check.
        print("\n".join([f"Errors ({len(faults)}):", *(f"[page] {' '.join(fault.split())}" for fault in faults)]))
    return FAILURE if faults else SUCCESS


if __name__ == "__main__":
    run(main)
