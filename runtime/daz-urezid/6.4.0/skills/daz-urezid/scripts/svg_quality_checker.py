#!/usr/bin/env python3
"""Checks SVG pages before they become slides: exits with 0 when they pass, with 1 when they hold errors.

svg_quality_checker.py TEMPLATE/templates --template-mode [--format ppt169]
svg_quality_checker.py PROJECT --quick-generate --stage final --format ppt169 [--json]
svg_quality_checker.py PAGE.svg --quick-generate --stage first-page --format ppt169 --json-output REPORT.json
svg_quality_checker.py WORKSPACE --roundtrip --json-output REPORT.json [--json]
"""
import json
import sys
from argparse import Namespace
from collections.abc import Sequence
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parent))

from dazlib.command import FINDINGS, SUCCESS, Arguments, Failure, run  # noqa: E402

STAGES = ("final", "first-page")


def check_template_folder(given: Namespace) -> int:
    """The description of a template, and the pages on which others will be drawn."""
    if not given.target.is_dir():
        raise Failure("the template's folder does not exist")
    from dazlib.canvas import canvas_named
    from dazlib.quality.template_check import check_template

    report = check_template(given.target, canvas_named(given.format) if given.format else None)
    print(report.text)
    return FINDINGS if report.errors else SUCCESS


def check_generated(given: Namespace) -> int:
    """Generated pages: a whole project, or one page before it is taken into it."""
    if not given.stage or not given.format:
        raise Failure("--quick-generate needs --stage and --format")
    # Loaded only here, so that a damaged installation ends like every other failure.
    from dazlib.canvas import canvas_named
    from dazlib.quality.first_page_check import check_first_page
    from dazlib.quality.project_check import check_project

    check = check_project if given.stage == "final" else check_first_page
    return told(given, check(given.target, canvas_named(given.format), given.json_output))


def check_changes(given: Namespace) -> int:
    """Pages of a converted deck: whether their new texts fit."""
    if not given.json_output:
        raise Failure("--roundtrip needs --json-output")
    from dazlib.roundtrip.fill_check import check_workspace

    return told(given, check_workspace(given.target, given.json_output))


def told(given: Namespace, summary) -> int:
    if given.json:
        print(json.dumps(summary._asdict()))
    return FINDINGS if summary.errors else SUCCESS


def main(words: Sequence[str]) -> int:
    arguments = Arguments(__doc__.splitlines()[0])
    arguments.add_argument("target", type=Path, help="what to check: a project folder or a page")
    mode = arguments.add_mutually_exclusive_group(required=True)
    mode.add_argument("--template-mode", action="store_const", dest="check", const=check_template_folder,
                      help="check a template")
    mode.add_argument("--quick-generate", action="store_const", dest="check", const=check_generated,
                      help="check generated pages")
    mode.add_argument("--roundtrip", action="store_const", dest="check", const=check_changes,
                      help="check the changes on the pages of a converted deck")
    arguments.add_argument("--stage", choices=STAGES)
    arguments.add_argument("--format", metavar="FORMAT", help="the slide format: ppt169 or ppt43")
    arguments.add_argument("--json", action="store_true", help="print the counts as JSON")
    arguments.add_argument("--json-output", type=Path, metavar="REPORT.json", help="where to write the report")
    given = arguments.parse_args(words)
    return given.check(given)


if __name__ == "__main__":
    # The application gives round trips less time.
    run(main, longest_seconds=110 if "--roundtrip" in sys.argv else 150)
