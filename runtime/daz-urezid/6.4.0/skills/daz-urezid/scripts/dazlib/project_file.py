"""Files that a page names. A page is outside input: it may only name regular files of its own project."""
import os
import stat
from pathlib import Path

MAX_BYTES = 100 << 20
LONGEST_PATH = 4096
"""No system opens longer ones, but following the links in a path of megabytes would take hours."""


class FileRefused(Exception):
    """Why a file that a page names isn't read, in words for the page's author."""


def read_project_file(root: Path, path: Path, limit: int = MAX_BYTES) -> bytes:
    """Reads `path` if it really lies inside `root`, links followed, and holds at most `limit` bytes."""
    if len(str(path)) > LONGEST_PATH:
        raise FileRefused("file not found")
    try:
        real = Path(os.path.realpath(path))
        if not real.is_relative_to(os.path.realpath(root)):
            raise FileRefused("lies outside the project")
        # A pipe or a device could keep us waiting for ever, so it is opened without waiting and then looked at.
        descriptor = os.open(real, os.O_RDONLY | getattr(os, "O_NONBLOCK", 0) | getattr(os, "O_BINARY", 0))
        with open(descriptor, "rb") as file:
            if not stat.S_ISREG(os.fstat(descriptor).st_mode):
                raise FileRefused("is not a file")
            data = file.read(limit + 1)
    except (OSError, ValueError) as error:
        raise FileRefused("file not found") from error
    if len(data) > limit:
        raise FileRefused(f"is larger than {limit >> 20} MiB")
    return data
