import json
import os
import signal
import socket
import time
import unittest
from http.client import HTTPConnection
from typing import Any
from unittest.mock import patch

from confirm_ui.answers import confirm, write_receipt
from confirm_ui.documents import Documents
from confirm_ui.recommendations import recommendations, stage_ready
from confirm_ui.refusal import Refusal

from .project import Project

TEXTS = (
    "audience", "communication_intent", "audience_outcome", "core_message", "delivery_context", "artifact_afterlife",
    "content_divergence",
)
STRATEGY = {"stage": "stage1", "canvas": "ppt169", **{name: "" for name in TEXTS}}
FREE = {"mode": "free_design", "selection_keys": []}
DESIGN = {
    **STRATEGY, "stage": "final", "primary_language": "en", "page_count": "12", "mode": "custom", "visual_style": "calm",
    "color": {}, "icons": "line", "typography": {}, "image_usage": ["none"], "generation_mode": "continuous",
    "refine_spec": False,
}


def chosen(*keys: str) -> dict[str, Any]:
    return {"mode": "templates", "selection_keys": list(keys)}


class Confirmation(Project):
    """A project whose strategy can be confirmed, with a library of its own in place of the pack's."""

    def __init__(self, case, workspaces: int = 0) -> None:
        super().__init__(case)
        library = self.path.parent / "library"
        case.enterContext(patch("confirm_ui.template_options.LIBRARY", library))
        self.write("../library/decks/index.json", b'{"plain": {"summary": "Quiet"}, "lost": {}, "../x": {}}')
        self.design("../library/decks/plain", "design_spec.md", "kind: deck")
        self.roots = [str(self.path.parent / f"workspace {number}") for number in range(workspaces)]
        for number in range(workspaces):
            self.design(f"../workspace {number}", "design_spec.brand.ours.md", "kind: brand")
            self.design(f"../workspace {number}", "design_spec.deck.ours.md", "kind: deck")
        self.ask(template_options={"lang": "en", "default_mode": "templates", "explicit_workspace_roots": self.roots})
        self.ask(**{"recommendations.stage1": {"stage": "stage1", "primary_language": "en"}})
        self.documents = Documents(self.path)

    def design(self, workspace: str, name: str, front_matter: str) -> None:
        self.write(f"{workspace}/templates/{name}", f"---\n{front_matter}\n---\n# Our design\n".encode())

    def ask(self, **documents: Any) -> None:
        for name, document in documents.items():
            self.write(f"confirm_ui/{name}.json", json.dumps(document).encode())

    def answer(self, name: str) -> dict[str, Any]:
        return json.loads((self.path / "confirm_ui" / f"{name}.json").read_text(encoding="utf-8"))

    def confirm(self, selection: dict[str, Any] = FREE, **fields: Any) -> None:
        confirm(self.documents, {**STRATEGY, "template_selection": selection, **fields})


class Templates(unittest.TestCase):
    def test_of_the_library_and_of_named_workspaces_are_offered(self):
        options = recommendations(Confirmation(self, workspaces=1).documents)["template_options"]
        self.assertEqual([deck["key"] for deck in options["library"]["deck"]], ["library:deck:plain"])
        self.assertEqual(options["library"]["deck"][0]["label"], "Our design")
        self.assertEqual([one["key"] for one in options["explicit"]], ["explicit:1:brand", "explicit:1:deck"])
        self.assertEqual(options["preselected_keys"], [])

    def test_the_only_one_is_preselected(self):
        project = Confirmation(self)
        for spec, kind in (("templates/design_spec.md", "style"), ("design_spec.md", "layout")):
            with self.subTest(spec):
                workspace = project.path.parent / kind
                project.write(f"../{kind}/{spec}", f"---\nname: x\nkind: {kind}\n---\nNo heading".encode())
                project.ask(template_options={"explicit_workspace_roots": [str(workspace)]})
                options = recommendations(project.documents)["template_options"]
                self.assertEqual(options["preselected_keys"], [f"explicit:1:{kind}"])
                self.assertEqual(options["explicit"][0]["label"], kind)

    def test_stay_as_they_were_offered(self):
        project = Confirmation(self, workspaces=2)
        offered = recommendations(project.documents)
        os.rename(project.roots[0], f"{project.roots[0]} gone")
        self.assertEqual(recommendations(Documents(project.path)), offered)
        project.ask(template_options={"explicit_workspace_roots": project.roots})
        keys = [one["key"] for one in recommendations(project.documents)["template_options"]["explicit"]]
        self.assertEqual(keys, ["explicit:2:brand", "explicit:2:deck"])


class Answers(unittest.TestCase):
    def test_lead_from_the_strategy_to_the_design(self):
        project = Confirmation(self, workspaces=1)
        documents = project.documents
        with self.assertRaises(Refusal) as too_early:
            confirm(documents, DESIGN)
        self.assertEqual((too_early.exception.status, stage_ready(documents)), (409, 1))

        project.confirm(chosen("explicit:1:brand", "library:deck:plain"))
        self.assertEqual(project.answer("result")["primary_language"], "en")
        self.assertIsNone(stage_ready(documents))
        project.ask(**{"recommendations.stage2": {"stage": "stage2"}})
        with self.assertRaises(Refusal) as unfinished:
            recommendations(documents)
        self.assertEqual((unfinished.exception.status, stage_ready(documents)), (409, 2))
        design = {"stage": "stage2", "template_application": {"value": "All pages"}}
        project.ask(**{"recommendations.stage2": design})
        self.assertEqual(recommendations(documents), design)

        write_receipt(documents)
        receipt = project.answer("template_selection")
        self.assertEqual([chosen.get("id") for chosen in receipt["selections"]], [None, "plain"])
        self.assertEqual(receipt["selections"][0]["workspace_root"], project.roots[0])
        behaviour = "[marker]\r\n  不变 \n"
        confirm(documents, {**DESIGN, "mode_behavior": behaviour})
        self.assertEqual(project.answer("result")["mode_behavior"], behaviour)
        # The choice of templates outlives the second answer.
        write_receipt(documents)
        self.assertEqual(project.answer("template_selection"), receipt)

    def test_count_only_for_the_recommendations_that_they_answer(self):
        project = Confirmation(self)
        project.confirm()
        project.ask(**{"recommendations.stage1": {"stage": "stage1", "primary_language": "ja"}})
        self.assertEqual(recommendations(project.documents)["primary_language"], "ja")
        with self.assertRaises(Refusal):
            write_receipt(project.documents)

    def test_are_refused_when_they_make_no_sense(self):
        project = Confirmation(self, workspaces=2)
        for reason, selection, fields in (
            ("unknown fields: extra", FREE, {"extra": 1}),
            ("must be texts: audience", FREE, {"audience": ["all"]}),
            ("not offered", chosen("explicit:9:deck"), {}),
            ("one template of each kind", chosen("library:deck:plain", "explicit:1:deck"), {}),
            ("several workspaces", chosen("explicit:1:deck", "explicit:2:brand"), {}),
            ("free design without templates", chosen(), {}),
            ("free design without templates", {"mode": "templates", "selection_keys": [{}]}, {}),
            ("the stage", FREE, {"stage": ["stage1"]}),
        ):
            with self.subTest(reason), self.assertRaisesRegex(Refusal, reason) as refused:
                project.confirm(selection, **fields)
            self.assertEqual(refused.exception.status, 400)
        self.assertFalse((project.path / "confirm_ui/result.json").exists())


class Server(unittest.TestCase):
    """The server as a process of its own."""

    def setUp(self) -> None:
        self.project = Project(self)
        self.project.write("confirm_ui/template_options.json", b"{}")
        self.addCleanup(self.command, "--shutdown")
        self.start()

    def command(self, *words: str) -> None:
        if self.project.path.exists():
            ended = self.project.run("confirm_ui/server.py", self.project.path, "--no-browser", *words)
            self.assertEqual(ended.returncode, 0, ended.stderr)

    def start(self) -> None:
        with socket.create_server(("127.0.0.1", 0)) as free:
            self.port = free.getsockname()[1]
        self.command("--daemon", "--port", str(self.port), "--timeout", "0")

    def ask(self, method: str, path: str, body: bytes | None = None, **headers: str) -> tuple[int, Any]:
        connection = HTTPConnection("127.0.0.1", self.port, timeout=20)
        self.addCleanup(connection.close)
        names = {name.replace("_", "-"): value for name, value in headers.items()}
        connection.request(method, path, body, {"Content-Type": "application/json", **names})
        response = connection.getresponse()
        return response.status, json.loads(response.read())

    def assert_ends(self, port: int) -> None:
        until = time.monotonic() + 20
        while time.monotonic() < until:
            try:
                socket.create_connection(("127.0.0.1", port), timeout=5).close()
            except OSError:
                return
            time.sleep(0.05)
        self.fail("the server goes on")

    def test_answers_everything_in_json_and_only_its_own_computer(self):
        status, health = self.ask("GET", "/api/health")
        self.assertEqual((status, health["project"], health["stage"]), (200, str(self.project.path.resolve()), None))
        for expected, request in (
            (404, ("GET", "/api/recommendations")),
            (404, ("GET", "/../../etc/passwd")),
            (404, ("GET", "/api/confirm")),
            (501, ("DELETE", "/api/health")),
            (400, ("POST", "/api/confirm", b"[" * 100_000)),
            (400, ("POST", "/api/confirm", b'{"stage": "final", "page_count": NaN}')),
            (400, ("POST", "/api/confirm", b'{"stage": "final", "\\ud800": 1}')),
            (413, ("POST", "/api/confirm", b" " * 20_000_000)),
        ):
            with self.subTest(request[:2]):
                status, answer = self.ask(*request)
                self.assertEqual((status, list(answer)), (expected, ["error"]))
        self.assertEqual(self.ask("GET", "/api/health", Host="evil.example")[0], 403)
        self.assertEqual(self.ask("POST", "/api/shutdown", b"{}", Host="127.0.0.1.evil.example")[0], 403)
        self.assertEqual(self.ask("POST", "/api/shutdown", b"{}", Content_Type="text/plain")[0], 415)
        self.assertEqual(self.ask("GET", "/api/health")[0], 200)

    def test_is_well_when_a_file_is_damaged(self):
        self.project.write("confirm_ui/result.json", b"[1]")
        self.assertEqual(self.ask("GET", "/api/recommendations"), (500, {"error": "result.json is damaged"}))
        self.start()
        self.assertIsNone(self.ask("GET", "/api/health")[1]["stage"])

    def test_ends_when_asked(self):
        self.assertEqual(self.ask("POST", "/api/shutdown", b'{"reason": "vantelo"}'), (200, {"status": "ok"}))
        self.assert_ends(self.port)
        self.command("--shutdown")

    def test_gives_way_to_a_newer_one_and_ends_with_its_project(self):
        older = self.port
        self.start()
        self.assert_ends(older)
        self.project.path.rename(self.project.path.with_name("moved"))
        self.assert_ends(self.port)

    def test_is_replaced_after_a_crash(self):
        os.kill(self.ask("GET", "/api/health")[1]["pid"], signal.SIGKILL)
        self.assert_ends(self.port)
        self.start()
        self.assertEqual(self.ask("GET", "/api/health")[0], 200)

    def test_says_that_its_port_is_taken(self):
        with socket.create_server(("127.0.0.1", 0)) as taken:
            port = str(taken.getsockname()[1])
            ended = self.project.run("confirm_ui/server.py", self.project.path, "--daemon", "--port", port)
        self.assertEqual((ended.returncode, ended.stderr), (2, f"the confirmation server could not start at port {port}\n"))
