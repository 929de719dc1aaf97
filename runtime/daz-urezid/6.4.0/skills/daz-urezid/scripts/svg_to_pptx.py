#!/usr/bin/env python3
"""Writes a PowerPoint deck from the SVG pages of a project: native, editable slides that look like the pages.

svg_to_pptx.py PROJECT --quick-generate -o DECK.pptx
"""
import sys
from collections.abc import Sequence
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parent))

from dazlib.command import SUCCESS, Arguments, Failure, run  # noqa: E402


def export_quickly(folder: Path, output: Path) -> None:
    # Loaded only here, so that a damaged installation ends like every other failure.
    from dazlib.export import export_project

    export_project(folder, output)


def main(words: Sequence[str]) -> int:
    arguments = Arguments(__doc__.splitlines()[0])
    arguments.add_argument("folder", type=Path, help="the project, with its pages in svg_output")
    mode = arguments.add_mutually_exclusive_group(required=True)
    mode.add_argument(
        "--quick-generate",
        action="store_const",
        dest="export",
        const=export_quickly,
        help="convert all pages, with native charts and tables",
    )
    arguments.add_argument("-o", dest="output", type=Path, required=True, metavar="DECK.pptx")
    given = arguments.parse_args(words)
    if given.output.suffix != ".pptx":
        raise Failure("the output must be a .pptx file")
    if not given.folder.is_dir():
        raise Failure("the project folder does not exist")
    given.export(given.folder, given.output)
    return SUCCESS


if __name__ == "__main__":
    run(main, longest_seconds=280)
