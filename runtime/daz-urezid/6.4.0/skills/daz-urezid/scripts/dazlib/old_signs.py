"""Signs that old programs have left in texts, and that nobody can read or write there."""
PRIVATE = range(0xF000, 0xF100)
"""Office programs keep signs of fonts such as Wingdings here, above the letters in whose places they stand."""
SIGNS = {
    0xF04A: "☺", 0xF04C: "☹", 0xF052: "☑", 0xF06C: "●", 0xF06E: "■", 0xF06F: "☐", 0xF075: "◆", 0xF076: "❖",
    0xF0A7: "▪", 0xF0A8: "☐", 0xF0AB: "★", 0xF0B7: "•", 0xF0D8: "➢", 0xF0DF: "←", 0xF0E0: "→", 0xF0E1: "↑",
    0xF0E2: "↓", 0xF0E3: "↖", 0xF0E4: "↗", 0xF0E5: "↙", 0xF0E6: "↘", 0xF0E7: "←", 0xF0E8: "➔", 0xF0F0: "⇨",
    0xF0F3: "⇔", 0xF0FB: "✗", 0xF0FC: "✓", 0xF0FD: "☒", 0xF0FE: "☑",
}  # fmt: skip
MISREAD = {code: bytes([code]).decode("cp1252", "ignore") for code in range(0x80, 0xA0)}
"""Signs such as “ ” ’ – in the places that they had before Unicode."""

_legible = {code: SIGNS.get(code, "") for code in PRIVATE} | MISREAD


def legible(text: str, font: str | None = None) -> str:
    """The text in signs that every font has. What has no such sign is left out."""
    if font == "Wingdings":
        text = "".join(chr(PRIVATE.start + ord(letter)) if "!" <= letter <= "ÿ" else letter for letter in text)
    return text.translate(_legible)
