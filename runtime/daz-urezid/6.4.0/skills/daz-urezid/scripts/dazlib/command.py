"""How every script starts, fails and ends.

The application reads exit codes: 0 is success, 1 is said only by scripts that promise it, 2 is everything else. Python
itself ends with 1 after an uncaught exception, so nothing may get past `run`.
"""
import argparse
import os
import sys
import traceback
from collections.abc import Callable, Sequence
from pathlib import Path

from .time_limit import limit_time

SUCCESS, FINDINGS, FAILURE = 0, 1, 2


class Failure(Exception):
    """Ends a script. Its text is the one line that people read, so it never quotes a page."""


class Arguments(argparse.ArgumentParser):
    """Takes options in any order and refuses unknown or shortened ones."""

    def __init__(self, description: str) -> None:
        super().__init__(description=description, allow_abbrev=False)

    def error(self, message: str):
        raise Failure(message)


def run(main: Callable[[Sequence[str]], int], longest_seconds: float = 150.0) -> None:
    """Runs a script's `main` with the command line and ends the process with the code that it returns.

    `longest_seconds` lies below the application's own limit: a script that ends itself can say why.
    """
    limit_time(longest_seconds, FAILURE)
    for stream in (sys.stdout, sys.stderr):
        stream.reconfigure(encoding="utf-8", errors="replace", newline="\n")
    try:
        code = main(sys.argv[1:])
        sys.stdout.flush()
    except Failure as failure:
        code = _end_with(str(failure))
    except SystemExit as end:
        code = end.code if isinstance(end.code, int) else SUCCESS
    except OSError as error:
        name = os.path.basename(str(error.filename or ""))
        code = _end_with(": ".join(filter(None, (error.strerror or type(error).__name__, name))))
    except MemoryError:
        code = _end_with("the work needs too much memory")
    except BaseException as error:
        code = _end_with(f"internal fault: {type(error).__name__} in {_place(error)}")
    # Skips the interpreter's own farewell, which frees a large deck piece by piece.
    os._exit(code)


def _end_with(message: str) -> int:
    print(" ".join(message.split())[:500], file=sys.stderr, flush=True)
    return FAILURE


def _place(error: BaseException) -> str:
    """Where our code failed, so that a report from a user can be followed without a traceback."""
    frames = traceback.extract_tb(error.__traceback__)
    return f"{Path(frames[-1].filename).name}:{frames[-1].lineno}" if frames else "the start"
