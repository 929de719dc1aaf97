"""Text bodies: paragraphs, runs and their fonts."""
from ..direction import reads_leftwards_among
from ..drawing.geometry import Frame
from ..drawing.items import Bullet, Curve, Paragraph, Run, TextBox
from ..drawing.paint import main_color
from ..fonts import language
from ..svg.color import Color
from .fill_xml import Embed, effects_xml, paint_xml, stroke_xml
from .placeholder import TITLES, Holder
from .relations import Relations
from .theme import Theme
from .theme_fonts import Typeface
from .xml import degrees, emu, escaped, per_100000, points

ALIGN = {"middle": "ctr", "end": "r"}
IN_ARIAL = "•▪●■◦○-–·"
"""Bullets of lists in any font, so that they look alike and are as wide as expected."""
DRAWN_SMALLER = 2 / 3
"""Office programs draw raised and lowered text at about this share of its size."""
PAGE_NUMBER = "{B6F15528-21DE-4FAA-801E-634DDDAF4B2B}"
"""Any identifier will do, as long as it is one."""
WIDEST = 51_206_400
"""No office program indents text farther."""
DEEPEST = 8
KEEP_COLOR = (
    '<a:extLst><a:ext uri="{A12FA001-AC4F-418D-AE19-62706E023703}"><ahyp:hlinkClr'
    ' xmlns:ahyp="http://schemas.microsoft.com/office/drawing/2018/hyperlinkcolor" val="tx"/></a:ext></a:extLst>'
)
"""Without it a link takes the theme's colour for links."""


class TextWriter:
    def __init__(self, theme: Theme, relations: Relations, embed: Embed, reads_leftwards: bool = False) -> None:
        """`reads_leftwards` tells how most of the slide is read."""
        self._palette, self._fonts, self._reads_leftwards = theme.palette, theme.fonts, reads_leftwards
        self._relations, self._embed = relations, embed

    def body(
        self,
        box: TextBox,
        holder: Holder | None = None,
        margins: tuple[float, float, float, float] | None = None,
    ) -> str:
        """The text of a box of its own, or with `margins` of the shape in whose middle it stands."""
        vertical = ' vert="eaVert"' if box.vertical else ""
        wrap = "square" if box.wraps else "none"
        # Only from a box with fixed sides and an upright top does its growth move no text.
        grows = box.wraps and not (holder or margins or box.vertical or box.frame.turn)
        insets = " ".join(f'{side}Ins="{emu(room)}"' for side, room in zip("ltrb", margins or (0.0,) * 4))
        items = "".join(paragraph.text for paragraph in box.paragraphs if paragraph.bullet)
        return (
            f'<p:txBody><a:bodyPr{vertical} wrap="{wrap}" {insets} anchor="{"ctr" if margins else "t"}">'
            f"{_warp(box.curve) if box.curve else ''}{'<a:spAutoFit/>' if grows else '<a:noAutofit/>'}</a:bodyPr>"
            "<a:lstStyle/>"
            f"{''.join(self.paragraph(p, box.frame, holder, items) for p in box.paragraphs)}</p:txBody>"
        )

    def paragraph(self, paragraph: Paragraph, frame: Frame, holder: Holder | None = None, items: str = "") -> str:
        """`items` are the words of the whole list, all of which is read one way."""
        is_title = bool(holder) and holder.kind in TITLES
        # Layouts know only the first level of lists.
        lent = holder.look.run if holder and holder.look and not paragraph.level else None

        def properties(tag: str, run: Run) -> str:
            return self.properties(tag, run, frame, lent, is_title)

        written = []
        for i, line in enumerate(paragraph.lines):
            if i:
                written.append(f"<a:br>{properties('rPr', paragraph.lines[i - 1][-1])}</a:br>")
            for run in line:
                tag, kind = ("fld", f' id="{PAGE_NUMBER}" type="slidenum"') if run.is_page_number else ("r", "")
                text = f"{properties('rPr', run)}<a:t>{escaped(run.text)}</a:t>"
                written.append(f"<a:{tag}{kind}>{text}</a:{tag}>")
        return (
            f"<a:p>{self._paragraph_properties(paragraph, bool(holder and holder.has_bullets), items)}"
            f"{''.join(written)}{properties('endParaRPr', paragraph.lines[-1][-1])}</a:p>"
        )

    def _paragraph_properties(self, paragraph: Paragraph, among_bullets: bool, items: str) -> str:
        words = items if paragraph.bullet and items else paragraph.text
        is_leftwards = reads_leftwards_among(words, self._reads_leftwards)
        # Bullets on the right come to stand below each other.
        align = "r" if is_leftwards and paragraph.bullet else ALIGN.get(paragraph.align, "l")
        attributes = f' algn="{align}"' + (' rtl="1"' if is_leftwards else "")
        if among_bullets or paragraph.indent or paragraph.first_indent:
            rooms = (paragraph.indent, paragraph.first_indent)
            indent, first = (max(-WIDEST, min(WIDEST, emu(room))) for room in rooms)
            level = f' lvl="{min(DEEPEST, paragraph.level)}"' if paragraph.level else ""
            attributes = f' marL="{max(0, indent)}"{level} indent="{first}"' + attributes
        spacing = (
            f'<a:lnSpc><a:spcPct val="{per_100000(paragraph.spacing)}"/></a:lnSpc>'
            if abs(paragraph.spacing - 1) > 0.004
            else ""
        )
        # A placeholder would lend the paragraph its own spacing and bullets.
        if among_bullets or paragraph.space_before > 0.1:
            spacing += f'<a:spcBef><a:spcPts val="{min(158400, points(paragraph.space_before))}"/></a:spcBef>'
        bullet = "<a:buNone/>" if among_bullets else ""
        if paragraph.bullet:
            bullet = self._bullet(paragraph.bullet, paragraph.lines[0][0])
        return f"<a:pPr{attributes}>{spacing}{bullet}</a:pPr>"

    def _bullet(self, bullet: Bullet, text: Run) -> str:
        color = main_color(bullet.run.paint)
        written = f"<a:buClr>{self._palette.xml(color)}</a:buClr>" if color and bullet.run.paint != text.paint else ""
        if abs(bullet.run.size / text.size - 1) > 0.1:
            written += f'<a:buSzPts val="{max(100, min(400000, points(bullet.run.size)))}"/>'
        face = "Arial" if bullet.text in IN_ARIAL else self._fonts.names(bullet.run).latin
        font = f'<a:buFont typeface="{escaped(face)}"/>'
        if not bullet.scheme:
            return f'{written}{font}<a:buChar char="{escaped(bullet.text)}"/>'
        start = f' startAt="{bullet.start}"' if bullet.start != 1 else ""
        return f'{written}{font}<a:buAutoNum type="{bullet.scheme}"{start}/>'

    def properties(self, tag: str, run: Run, frame: Frame, lent: Run | None = None, is_title: bool = False) -> str:
        """Line ends carry them too, since the height of a line depends on all that stands in it.

        What a layout or master has `lent` isn't said again, so that it changes with them.
        """
        size, baseline = run.size, ""
        font = self._fonts.names(run, is_title)
        has_lent_size = lent and lent.size == size and not run.raised
        has_lent_color = lent and isinstance(run.paint, Color) and lent.paint == run.paint and not run.link
        has_lent_font = lent and self._fonts.names(lent, is_title) == font
        if run.raised:
            size /= DRAWN_SMALLER
            baseline = f' baseline="{max(-100000, min(100000, per_100000(run.raised * DRAWN_SMALLER)))}"'
        attributes = (
            f' lang="{language(run.text)}"'
            + ("" if has_lent_size else f' sz="{max(100, min(400000, points(size)))}"')
            + (f' b="{int(run.bold)}"' if run.bold != bool(lent and lent.bold) else "")
            + (f' i="{int(run.italic)}"' if run.italic != bool(lent and lent.italic) else "")
            + (' u="sng"' if run.underline else "")
            + (' strike="sngStrike"' if run.strike else "")
            + (f' cap="{run.capitals}"' if run.capitals else "")
            + (f' spc="{max(-400000, min(400000, points(run.spacing)))}"' if abs(run.spacing) > 0.01 else "")
            + baseline
            + ' dirty="0"'
        )
        inner = (
            (stroke_xml(run.outline, frame, self._palette, self._embed) if run.outline else "")
            + ("" if has_lent_color else paint_xml(run.paint, frame, self._palette, self._embed))
            + effects_xml(run.effects, self._palette)
            + ("" if has_lent_font else _font_xml(font))
        )
        if run.link and tag == "rPr" and run.text:
            inner += f'<a:hlinkClick r:id="{self._relations.link(run.link)}">{KEEP_COLOR}</a:hlinkClick>'
        return f"<a:{tag}{attributes}>{inner}</a:{tag}>"


def _font_xml(font: Typeface) -> str:
    names = zip(("latin", "ea", "cs"), (*font, font.complex))
    return "".join(f'<a:{script} typeface="{escaped(name)}"/>' for script, name in names)


def _warp(curve: Curve) -> str:
    """The arc for text that follows a circle. It runs symmetrically about the top or the bottom."""
    name, middle = ("textArchUp", 270) if curve.is_above else ("textArchDown", 90)
    guide = f'<a:gd name="adj" fmla="val {degrees(middle - curve.sweep / 2)}"/>'
    return f'<a:prstTxWarp prst="{name}"><a:avLst>{guide}</a:avLst></a:prstTxWarp>'
