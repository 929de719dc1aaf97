"""Ends a script after its time, also in the midst of one long call, during which Python's own timers only wait.

So somebody outside of the process has to watch it.
"""
import os
import select
import signal
import subprocess
import sys

TOO_LONG = "the work takes too long\n"
WATCHER = """
import os, sys, threading
process, seconds, code, message = sys.argv[1:]
lives = threading.Thread(target=sys.stdin.buffer.read, daemon=True)
lives.start()
lives.join(float(seconds))
if lives.is_alive():
    os.write(2, message.encode())
    os.kill(int(process), int(code))
os._exit(0)
"""
"""Reads from a pipe that closes when the watched process ends."""


def limit_time(seconds: float, code: int) -> None:
    """What the caller does from here on must be done in so many seconds, or the process ends with `code`."""
    (_go_on_in_a_copy if hasattr(os, "fork") else _start_watcher)(seconds, code)


def _go_on_in_a_copy(seconds: float, code: int) -> None:
    """Returns in a copy of the process, which does the work. The process itself waits and ends like the copy."""
    ended, lives = os.pipe()
    worker = os.fork()
    if worker == 0:
        os.close(ended)
        # If somebody ends only the waiting process, the system still ends this one.
        signal.signal(signal.SIGALRM, signal.SIG_DFL)
        signal.setitimer(signal.ITIMER_REAL, seconds + 1)
        return
    os.close(lives)
    in_time = bool(select.select([ended], [], [], seconds)[0])
    if not in_time:
        os.kill(worker, signal.SIGKILL)
    ended_with = os.waitstatus_to_exitcode(os.waitpid(worker, 0)[1])
    if ended_with < 0:
        os.write(2, (f"the work was ended by signal {-ended_with}\n" if in_time else TOO_LONG).encode())
    os._exit(ended_with if ended_with >= 0 else code)


def _start_watcher(seconds: float, code: int) -> None:
    """On Windows, whoever ends a process chooses its exit code: there `os.kill` takes it in place of a signal."""
    words = map(str, (os.getpid(), seconds, code, TOO_LONG))
    command = [sys.executable, "-I", "-S", "-B", "-c", WATCHER, *words]
    # The pipe stays open as long as this process lives, since nobody closes it.
    _watchers.append(subprocess.Popen(command, stdin=subprocess.PIPE, stdout=subprocess.DEVNULL))


_watchers: list[subprocess.Popen] = []
