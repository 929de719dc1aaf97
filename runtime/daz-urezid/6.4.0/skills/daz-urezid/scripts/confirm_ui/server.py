#!/usr/bin/env python3
"""Starts and ends the confirmation server of a project, and hands over the templates that the user chose.

server.py PROJECT --daemon --port 5050 [--timeout SECONDS]
server.py PROJECT --shutdown
server.py PROJECT --complete-template-selection
"""
import sys
from argparse import Namespace
from collections.abc import Sequence
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parents[1]))

from dazlib.command import SUCCESS, Arguments, Failure, run  # noqa: E402

DEFAULT_PORT = 5050


def start_server(project: Path, given: Namespace) -> None:
    from confirm_ui.running_server import start

    if not 1 <= given.port <= 65535 or given.timeout < 0:
        raise Failure("the port must be from 1 to 65535, and the time limit not negative")
    start(project, given.port, given.timeout)


def stop_server(project: Path, _given: Namespace) -> None:
    from confirm_ui.running_server import stop

    stop(project)


def complete_template_selection(project: Path, _given: Namespace) -> None:
    from confirm_ui.answers import write_receipt
    from confirm_ui.documents import Documents
    from confirm_ui.refusal import Refusal

    try:
        write_receipt(Documents(project))
    except Refusal as refusal:
        raise Failure(str(refusal)) from None


COMMANDS = {
    "--daemon": (start_server, "start the server in the background"),
    "--shutdown": (stop_server, "end the project's server, if there is one"),
    "--complete-template-selection": (complete_template_selection, "write down which templates were chosen"),
}


def main(words: Sequence[str]) -> int:
    arguments = Arguments(__doc__.splitlines()[0])
    arguments.add_argument("project", type=Path, help="the project folder")
    choice = arguments.add_mutually_exclusive_group(required=True)
    for option, (command, meaning) in COMMANDS.items():
        choice.add_argument(option, action="store_const", dest="command", const=command, help=meaning)
    arguments.add_argument("--port", type=int, default=DEFAULT_PORT)
    arguments.add_argument("--timeout", type=int, default=0, metavar="SECONDS", help="end when unused so long; 0: never")
    arguments.add_argument("--no-browser", action="store_true", help="accepted; the server never opens a browser")
    given = arguments.parse_args(words)
    if not given.project.is_dir():
        raise Failure("the project is not a folder")
    given.command(given.project.resolve(), given)
    return SUCCESS


if __name__ == "__main__":
    run(main)
