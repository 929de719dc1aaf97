"""Why a page can't be read, told so that its author finds the place: many pages are a single long line."""
from lxml.etree import XMLSyntaxError

from ..svg.document import UnreadablePage

ADVICE = {
    "EntityRef": "write every & in texts as &amp;",
    "Entity '": "write characters themselves, not by names such as &nbsp;",
    "invalid element name": "write every < in texts as &lt;",
    "prefix xlink": "write href without xlink:",
}
"""By a piece of the parser's message. It stops at the first fault, so the advice is for all of the kind."""
SHOWN = 50


def reason(error: UnreadablePage, data: bytes) -> str:
    fault = error.__cause__
    if not isinstance(fault, XMLSyntaxError):
        return str(error)
    text = data.decode(errors="replace").strip()
    advice = [advice for piece, advice in ADVICE.items() if piece in str(error)]
    if not (text.startswith("<") and text.endswith("</svg>")):
        advice = ["write the whole page from <svg to </svg>, and nothing else"]
    return "; ".join([str(error) + _place(fault, data), *advice])


def _place(fault: XMLSyntaxError, data: bytes) -> str:
    line, column = fault.position
    written = data.decode(errors="replace").split("\n", line - 1)[-1].partition("\n")[0]
    before = written[: column - 1].strip()
    return f', after "{before[-SHOWN:]}"' if before else ""
