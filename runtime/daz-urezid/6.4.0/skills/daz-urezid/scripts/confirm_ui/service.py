#!/usr/bin/env python3
"""Serves one project's confirmation over HTTP until it is told to end: service.py PROJECT PORT IDLE_SECONDS

Started by server.py as a process of its own.
"""
import json
import os
import re
import socket
import sys
import time
from collections.abc import Callable
from contextlib import suppress
from http.server import BaseHTTPRequestHandler
from pathlib import Path
from socketserver import ThreadingTCPServer
from threading import Event, Lock
from typing import Any

sys.path.insert(0, str(Path(__file__).resolve().parents[1]))

from confirm_ui.answers import confirm  # noqa: E402
from confirm_ui.documents import Documents, parse  # noqa: E402
from confirm_ui.recommendations import recommendations, stage_ready  # noqa: E402
from confirm_ui.refusal import Refusal  # noqa: E402
from confirm_ui.running_server import ADDRESS, SERVICE, ServerRecord  # noqa: E402

LARGEST_BODY = 256 * 1024
LARGEST_IGNORED = 64 * 1024 * 1024
OK = {"status": "ok"}
LOOK_SECONDS = 0.25
"""How often the server looks whether it is still wanted."""

_own_host = re.compile(r"(127\.0\.0\.1|localhost)(:\d+)?", re.IGNORECASE)


class Confirmation:
    """What the four requests do."""

    def __init__(self, project: Path) -> None:
        self.documents = Documents(project)
        self.ended = Event()
        self.one_at_a_time = Lock()

    def health(self) -> dict[str, Any]:
        try:
            stage = stage_ready(self.documents)
        except Refusal:
            # The server is well. Whoever asks for the recommendations hears what is wrong with them.
            stage = None
        project = str(self.documents.project)
        return {**OK, "service": SERVICE, "pid": os.getpid(), "project": project,
                "recommendations": stage is not None, "stage": stage}

    def recommendations(self) -> dict[str, Any]:
        return recommendations(self.documents)

    def confirm(self, payload: Any) -> dict[str, Any]:
        confirm(self.documents, payload)
        return OK

    def shutdown(self, _reason: Any) -> dict[str, Any]:
        return OK


ROUTES = {
    ("GET", "/api/health"): Confirmation.health,
    ("GET", "/api/recommendations"): Confirmation.recommendations,
    ("POST", "/api/confirm"): Confirmation.confirm,
    ("POST", "/api/shutdown"): Confirmation.shutdown,
}


class Requests(BaseHTTPRequestHandler):
    server: "Server"
    server_version, sys_version = "confirm_ui", ""
    timeout = 8

    def do_GET(self) -> None:
        self._answer()

    def do_POST(self) -> None:
        self._answer(self._body)

    def send_error(self, code: int, message: str | None = None, explain: str | None = None) -> None:
        """Everything that the base class refuses by itself."""
        self._send(int(code), {"error": message or "the request was refused"})

    def log_message(self, *_words: Any) -> None:
        """Nobody reads this process's output."""

    def finish(self) -> None:
        """Takes what the client still sends. Closing earlier would destroy the answer on its way to the client."""
        with suppress(OSError):
            self.connection.shutdown(socket.SHUT_WR)
            self.connection.settimeout(1)
            ignored, until = 0, time.monotonic() + 2
            while ignored < LARGEST_IGNORED and time.monotonic() < until and (data := self.connection.recv(1 << 16)):
                ignored += len(data)
        super().finish()

    def _answer(self, *read_words: Callable[[], Any]) -> None:
        confirmation = self.server.confirmation
        try:
            act = self._requested()
            words = [read() for read in read_words]
            with confirmation.one_at_a_time:
                answer = act(confirmation, *words)
        except Refusal as refusal:
            return self._send(refusal.status, {"error": str(refusal)})
        except Exception as fault:
            # Its text could quote the user.
            return self._send(500, {"error": f"internal fault: {type(fault).__name__}"})
        self._send(200, answer)
        if act is Confirmation.shutdown:
            confirmation.ended.set()

    def _requested(self) -> Callable[..., dict[str, Any]]:
        if not _own_host.fullmatch(self.headers.get("Host", "")):
            raise Refusal(403, "this server answers only its own computer")
        act = ROUTES.get((self.command, self.path.split("?")[0]))
        if act is None:
            raise Refusal(404, "there is nothing at this address")
        return act

    def _body(self) -> Any:
        # Pages of other sites can send forms to this port, but JSON only if the server allowed it.
        if self.headers.get_content_type() != "application/json":
            raise Refusal(415, "the body must be JSON")
        length = self.headers.get("Content-Length", "")
        if not re.fullmatch(r"[0-9]{1,18}", length):
            raise Refusal(411, "the body needs a length")
        if int(length) > LARGEST_BODY:
            raise Refusal(413, f"the body must not be larger than {LARGEST_BODY // 1024} KiB")
        try:
            payload = parse(self.rfile.read(int(length)))
            json.dumps(payload, ensure_ascii=False).encode()
        except TimeoutError:
            raise Refusal(408, "the body did not arrive in time") from None
        except (ValueError, RecursionError):
            raise Refusal(400, "the body is not JSON") from None
        return payload

    def _send(self, status: int, answer: dict[str, Any]) -> None:
        data = json.dumps(answer, ensure_ascii=False).encode()
        self.send_response(status)
        self.send_header("Content-Type", "application/json; charset=utf-8")
        self.send_header("Content-Length", str(len(data)))
        self.send_header("Cache-Control", "no-store")
        self.end_headers()
        self.wfile.write(data)


class Server(ThreadingTCPServer):
    daemon_threads = True
    # On Windows this would let two servers share a port.
    allow_reuse_address = os.name != "nt"
    timeout = LOOK_SECONDS

    def __init__(self, project: Path, port: int) -> None:
        self.confirmation = Confirmation(project)
        self.last_request = time.monotonic()
        super().__init__((ADDRESS, port), Requests)

    def process_request(self, request, client_address) -> None:
        self.last_request = time.monotonic()
        super().process_request(request, client_address)

    def handle_error(self, request, client_address) -> None:
        """A client that went away is no reason to say anything."""


def serve(project: Path, port: int, idle_seconds: int) -> None:
    with Server(project, port) as server:
        record = ServerRecord.of_this_process(project, port)
        record.write()
        while record.is_current() and not server.confirmation.ended.is_set():
            if idle_seconds and time.monotonic() - server.last_request > idle_seconds:
                break
            server.handle_request()
    record.remove()


if __name__ == "__main__":
    serve(Path(sys.argv[1]), int(sys.argv[2]), int(sys.argv[3]))
