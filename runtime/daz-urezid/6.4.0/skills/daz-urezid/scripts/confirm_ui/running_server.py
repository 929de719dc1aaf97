"""The server process of a project, as seen from outside: started, asked and ended.

A file of the project names its server. A server that this file no longer names ends by itself: so the newest one wins,
none outlives its project, and nobody has to end a process by an id that may belong to another one by now.
"""
import json
import os
import subprocess
import sys
import tempfile
import time
import uuid
from http.client import HTTPConnection, HTTPException
from pathlib import Path
from typing import Any, NamedTuple

from dazlib.command import Failure
from dazlib.replaced_file import write_json

from .documents import FOLDER

ADDRESS = "127.0.0.1"
SERVICE = "confirm_ui"
SCRIPT = Path(__file__).with_name("service.py")
PAUSE_SECONDS = 0.05
LONGEST_SECONDS = 30


class ServerRecord(NamedTuple):
    path: Path
    pid: int
    port: int
    token: str

    @classmethod
    def of_this_process(cls, project: Path, port: int) -> "ServerRecord":
        return cls(_record_path(project), os.getpid(), port, uuid.uuid4().hex)

    @classmethod
    def read(cls, project: Path) -> "ServerRecord | None":
        path = _record_path(project)
        try:
            kept = json.loads(path.read_bytes())
            return cls(path, int(kept["pid"]), int(kept["port"]), str(kept["token"]))
        except (OSError, ValueError, KeyError, TypeError):
            return None

    def write(self) -> None:
        write_json(self.path, {"pid": self.pid, "port": self.port, "token": self.token})

    def is_current(self) -> bool:
        try:
            return json.loads(self.path.read_bytes()).get("token") == self.token
        except PermissionError:
            # On Windows, another program may hold the file for a moment.
            return True
        except (OSError, ValueError, AttributeError):
            return False

    def remove(self) -> None:
        if self.is_current():
            self.path.unlink(missing_ok=True)


def start(project: Path, port: int, idle_seconds: int) -> None:
    """Returns when a server for the project answers at the port."""
    stop(project)
    process = _start_process([str(project), str(port), str(idle_seconds)])
    until = time.monotonic() + LONGEST_SECONDS
    while time.monotonic() < until:
        if _serves(project, port):
            return
        if process.poll() is not None:
            raise Failure(f"the confirmation server could not start at port {port}")
        time.sleep(PAUSE_SECONDS)
    process.kill()
    raise Failure("the confirmation server did not answer in time")


def stop(project: Path) -> None:
    """Returns when the project's server has ended, or at once if there is none."""
    server = ServerRecord.read(project)
    if server is None:
        return
    server.remove()
    until = time.monotonic() + LONGEST_SECONDS
    while _serves(project, server.port):
        if time.monotonic() > until:
            raise Failure("the confirmation server does not end")
        time.sleep(PAUSE_SECONDS)


def _record_path(project: Path) -> Path:
    return project / FOLDER / ".server.json"


def _serves(project: Path, port: int) -> bool:
    health = _health(port)
    return health is not None and health.get("service") == SERVICE and health.get("project") == str(project)


def _health(port: int) -> dict[str, Any] | None:
    connection = HTTPConnection(ADDRESS, port, timeout=2)
    try:
        connection.request("GET", "/api/health")
        health = json.loads(connection.getresponse().read(1 << 16))
        return health if isinstance(health, dict) else None
    except (OSError, HTTPException, ValueError):
        return None
    finally:
        connection.close()


def _start_process(words: list[str]) -> subprocess.Popen:
    """The process outlives this one. With our streams it would keep whoever reads them waiting."""
    command = [sys.executable, "-B", str(SCRIPT), *words]
    silent = {name: subprocess.DEVNULL for name in ("stdin", "stdout", "stderr")}
    # The folder where a process works cannot be moved or deleted on Windows.
    options: dict[str, Any] = {**silent, "cwd": tempfile.gettempdir()}
    if os.name != "nt":
        return subprocess.Popen(command, **options, start_new_session=True)
    apart = subprocess.DETACHED_PROCESS | subprocess.CREATE_NEW_PROCESS_GROUP
    try:
        return subprocess.Popen(command, **options, creationflags=apart | subprocess.CREATE_BREAKAWAY_FROM_JOB)
    except PermissionError:
        # Some jobs let nobody leave.
        return subprocess.Popen(command, **options, creationflags=apart)
