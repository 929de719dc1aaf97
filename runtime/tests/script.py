"""The pack's scripts as the application runs them: each in a process of its own, with its own streams and exit code.

The process is a copy of this one, which has loaded the pack already; starting Python anew for each would take minutes.
"""
import os
import signal
import sys
import tempfile
import threading
from collections.abc import Callable, Sequence
from pathlib import Path
from subprocess import CompletedProcess

import dazlib.export  # noqa: F401
import dazlib.quality.first_page_check  # noqa: F401
import dazlib.quality.project_check  # noqa: F401
import PIL.Image

from . import PACK, SCRIPTS

PIL.Image.init()
LONGEST_SECONDS = 60
_one_at_a_time = threading.Lock()


def run_script(name: str, words: Sequence[str | Path]) -> CompletedProcess[str]:
    command = [str(SCRIPTS / name), *map(str, words)]

    def main() -> None:
        sys.argv = command
        exec(
            compile(Path(command[0]).read_bytes(), command[0], "exec"), {"__name__": "__main__", "__file__": command[0]}
        )

    with tempfile.TemporaryFile() as output, tempfile.TemporaryFile() as errors:
        code = run_apart(main, output.fileno(), errors.fileno())
        texts = [os.pread(file.fileno(), 1 << 24, 0).decode("utf-8") for file in (output, errors)]
    return CompletedProcess(command, code, *texts)


def run_apart(work: Callable[[], None], output: int = 1, errors: int = 2) -> int:
    """Does `work` in a copy of this process. Gives its exit code, or negated the signal that ended it."""
    with _one_at_a_time:
        sys.stdout.flush()
        sys.stderr.flush()
        process = os.fork()
    if process == 0:
        try:
            signal.alarm(LONGEST_SECONDS)
            os.chdir(PACK)
            for stream, target in ((os.open(os.devnull, os.O_RDONLY), 0), (output, 1), (errors, 2)):
                os.dup2(stream, target)
            work()
        finally:
            # Nothing of the tests may go on here.
            os._exit(70)
    return os.waitstatus_to_exitcode(os.waitpid(process, 0)[1])
