"""Where office programs put lines of text.

SVG seats a line by its baseline, an office program by the top of its box. Both programs that count make a line 1.2
times as high as its font, but differ in where the baseline lies when the lines of a paragraph stand further apart:
LibreOffice puts the extra room above the letters, PowerPoint spreads it. Single lines agree within 0.03 font sizes.
"""

SINGLE = 1.2
"""The height of a line in font sizes."""
BELOW = 0.2
"""The part of it below the baseline."""

POWERPOINT_SHARE = 0.75
"""Where PowerPoint puts the first baseline in a line with extra room, as a share of the line's height."""
LEAN = 0.25
"""0 seats text exactly for LibreOffice, 1 for PowerPoint; in between both are off by a pixel or two.

Nearer to LibreOffice, whose place is measured, while that of PowerPoint is only known from others' reports.
"""


def first_baseline(size: float, spacing: float) -> float:
    """The distance from the top of a text box to its first baseline."""
    height = SINGLE * size * spacing
    libreoffice = height - BELOW * size
    if spacing <= 1:
        return libreoffice
    powerpoint = max(POWERPOINT_SHARE * height, (SINGLE - BELOW) * size)
    return libreoffice + (powerpoint - libreoffice) * LEAN


def next_baseline(size_above: float, size: float, spacing: float) -> float:
    """The distance between the baselines of two lines of which the lower one begins a paragraph."""
    return BELOW * size_above + SINGLE * size * spacing - BELOW * size
