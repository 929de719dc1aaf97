"""Text bodies: paragraphs, runs and their fonts."""
from ..drawing.geometry import Frame
from ..drawing.items import Paragraph, Run, TextBox
from ..fonts import EAST_ASIAN
from .fill_xml import Embed, effects_xml, paint_xml, stroke_xml
from .palette import Palette
from .relations import Relations
from .xml import emu, escaped, per_100000, points

ALIGN = {"middle": "ctr", "end": "r"}
DRAWN_SMALLER = 2 / 3
"""Office programs draw raised and lowered text at about this share of its size."""
WIDEST = 51_206_400
"""No office program indents text farther."""
KEEP_COLOR = (
    '<a:extLst><a:ext uri="{A12FA001-AC4F-418D-AE19-62706E023703}"><ahyp:hlinkClr'
    ' xmlns:ahyp="http://schemas.microsoft.com/office/drawing/2018/hyperlinkcolor" val="tx"/></a:ext></a:extLst>'
)
"""Without it a link takes the theme's colour for links."""


class TextWriter:
    def __init__(self, palette: Palette, relations: Relations, embed: Embed) -> None:
        self._palette, self._relations, self._embed = palette, relations, embed

    def body(self, box: TextBox) -> str:
        vertical = ' vert="eaVert"' if box.vertical else ""
        wrap = "square" if box.label.placeholder else "none"
        return (
            f'<p:txBody><a:bodyPr{vertical} wrap="{wrap}" lIns="0" tIns="0" rIns="0" bIns="0" anchor="t">'
            "<a:noAutofit/></a:bodyPr>"
            "<a:lstStyle/>"
            f"{''.join(self.paragraph(p, box.frame, bool(box.label.placeholder)) for p in box.paragraphs)}</p:txBody>"
        )

    def paragraph(self, paragraph: Paragraph, frame: Frame, in_placeholder: bool = False) -> str:
        written = []
        for i, line in enumerate(paragraph.lines):
            if i:
                written.append(f"<a:br>{self.properties('rPr', paragraph.lines[i - 1][-1], frame)}</a:br>")
            for run in line:
                written.append(f"<a:r>{self.properties('rPr', run, frame)}<a:t>{escaped(run.text)}</a:t></a:r>")
        return (
            f"<a:p>{_paragraph_properties(paragraph, in_placeholder)}{''.join(written)}"
            f"{self.properties('endParaRPr', paragraph.lines[-1][-1], frame)}</a:p>"
        )

    def properties(self, tag: str, run: Run, frame: Frame) -> str:
        """Line ends carry them too, since the height of a line depends on all that stands in it."""
        size, baseline = run.size, ""
        if run.raised:
            size /= DRAWN_SMALLER
            baseline = f' baseline="{max(-100000, min(100000, per_100000(run.raised * DRAWN_SMALLER)))}"'
        attributes = (
            f' lang="{"zh-CN" if EAST_ASIAN.search(run.text) else "en-US"}" sz="{max(100, min(400000, points(size)))}"'
            + (' b="1"' if run.bold else "")
            + (' i="1"' if run.italic else "")
            + (' u="sng"' if run.underline else "")
            + (' strike="sngStrike"' if run.strike else "")
            + (f' cap="{run.capitals}"' if run.capitals else "")
            + (f' spc="{max(-400000, min(400000, points(run.spacing)))}"' if abs(run.spacing) > 0.01 else "")
            + baseline
            + ' dirty="0"'
        )
        inner = (
            (stroke_xml(run.outline, frame, self._palette, self._embed) if run.outline else "")
            + paint_xml(run.paint, frame, self._palette, self._embed)
            + effects_xml(run.effects, self._palette)
            + f'<a:latin typeface="{escaped(run.latin)}"/><a:ea typeface="{escaped(run.east_asian)}"/>'
            + f'<a:cs typeface="{escaped(run.latin)}"/>'
        )
        if run.link and tag == "rPr" and run.text:
            inner += f'<a:hlinkClick r:id="{self._relations.link(run.link)}">{KEEP_COLOR}</a:hlinkClick>'
        return f"<a:{tag}{attributes}>{inner}</a:{tag}>"


def _paragraph_properties(paragraph: Paragraph, in_placeholder: bool) -> str:
    attributes = f' algn="{ALIGN.get(paragraph.align, "l")}"'
    if in_placeholder or paragraph.indent or paragraph.first_indent:
        indent, first = (max(-WIDEST, min(WIDEST, emu(room))) for room in (paragraph.indent, paragraph.first_indent))
        attributes = f' marL="{max(0, indent)}" indent="{first}"' + attributes
    spacing = (
        f'<a:lnSpc><a:spcPct val="{per_100000(paragraph.spacing)}"/></a:lnSpc>'
        if abs(paragraph.spacing - 1) > 0.004
        else ""
    )
    # A placeholder would lend the paragraph its own spacing and bullets.
    if in_placeholder or paragraph.space_before > 0.1:
        spacing += f'<a:spcBef><a:spcPts val="{min(158400, points(paragraph.space_before))}"/></a:spcBef>'
    return f"<a:pPr{attributes}>{spacing}{'<a:buNone/>' if in_placeholder else ''}</a:pPr>"
