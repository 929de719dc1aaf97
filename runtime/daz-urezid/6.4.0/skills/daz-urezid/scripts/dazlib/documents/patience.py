"""How long slow things in a document may take together: a small file can keep a reader busy for hours."""
import signal
import time
from collections.abc import Iterator
from contextlib import contextmanager

USUAL_SECONDS = 0.5
"""Shorter steps aren't counted, so that long documents have all the time that they need."""
SHORTEST_SECONDS = 0.1


class OutOfPatience(BaseException):
    """Comes in the midst of anything, and isn't taken for a fault of the document on its way."""


class Patience:
    def __init__(self, seconds: float) -> None:
        self._left = seconds

    @property
    def is_over(self) -> bool:
        return self._left <= SHORTEST_SECONDS

    @contextmanager
    def step(self) -> Iterator[None]:
        """Raises `OutOfPatience` within. Windows can't do that, so there only the limit for the whole script holds."""
        start = time.process_time()
        _ring_after(max(SHORTEST_SECONDS, self._left))
        try:
            yield
        finally:
            _ring_after(0.0)
            used = time.process_time() - start
            self._left -= used if used > USUAL_SECONDS else 0.0


def _ring_after(seconds: float) -> None:
    if hasattr(signal, "setitimer"):
        signal.signal(signal.SIGVTALRM, _raise)
        signal.setitimer(signal.ITIMER_VIRTUAL, seconds)


def _raise(*_: object) -> None:
    raise OutOfPatience
