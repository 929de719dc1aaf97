"""The operators of a page's drawing, taken apart fast: pages with maps or plots have hundreds of thousands."""
import re
from collections.abc import Iterator

Operand = float | str | bytes
"""A number, a name or a text. Arrays and records lose their brackets: no operator needs them."""

_token = re.compile(
    rb"([+-]?(?:\d+\.?\d*|\.\d+))"
    rb"|([A-Za-z'\"][A-Za-z0-9*'\"]*)"
    rb"|\(([^()\\]*(?:\\[\s\S][^()\\]*)*)\)"
    rb"|/([^\x00\t\n\x0c\r ()<>\[\]{}/%]*)"
    rb"|(\()"
    rb"|<([0-9A-Fa-f\s]*)>"
    rb"|%[^\r\n]*"
)
_bracket = re.compile(rb"[()]|\\[\s\S]")
_escape = re.compile(rb"\\(?:([0-7]{1,3})|\r\n|([\s\S]))")
_escaped = {b"n": b"\n", b"r": b"\r", b"t": b"\t", b"b": b"\b", b"f": b"\f", b"\n": b"", b"\r": b""}
_image_end = re.compile(rb"[\x00\t\n\x0c\r ]EI(?=[\x00\t\n\x0c\r /]|$)")
MOST_OPERANDS = 20_000


def operators(data: bytes) -> Iterator[tuple[bytes, list[Operand]]]:
    """Each operator with what stands before it."""
    operands: list[Operand] = []
    at = 0
    while at < len(data):
        for token in _token.finditer(data, at):
            kind = token.lastindex
            if kind == 1:
                operands.append(float(token[1]))
            elif kind == 2:
                yield token[2], operands
                operands = []
                if token[2] == b"ID":
                    at = _behind_image(data, token.end())
                    break
            elif kind == 3:
                operands.append(_escape.sub(_unescaped, token[3]) if b"\\" in token[3] else token[3])
            elif kind == 4:
                operands.append(token[4].decode("latin-1"))
            elif kind == 5:
                at = _behind_text(data, token.end())
                operands.append(_escape.sub(_unescaped, data[token.end() : at - 1]))
                break
            elif kind == 6:
                digits = b"".join(token[6].split()).decode("ascii")
                operands.append(bytes.fromhex(digits + "0" * (len(digits) % 2)))
            if len(operands) > MOST_OPERANDS:
                operands = []
        else:
            return


def _behind_image(data: bytes, start: int) -> int:
    end = _image_end.search(data, start)
    return end.end() if end else len(data)


def _behind_text(data: bytes, start: int) -> int:
    """Where a text ends that holds brackets itself."""
    depth, at = 1, start
    while depth and (found := _bracket.search(data, at)):
        at = found.end()
        depth += {b"(": 1, b")": -1}.get(found[0], 0)
    return at if not depth else len(data)


def _unescaped(found: re.Match[bytes]) -> bytes:
    if found[1]:
        return bytes([int(found[1], 8) & 255])
    return _escaped.get(found[2], found[2]) if found[2] else b""
