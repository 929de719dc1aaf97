"""What is seen of things behind a clip path. Office programs clip only pictures, so shapes are cut to that part."""
from collections.abc import Iterable, Iterator, Sequence
from dataclasses import replace
from typing import NamedTuple

from ..svg.document import Document, Element, local_name, transform
from ..svg.matrix import Matrix, translation
from ..svg.path import Path, transformed
from ..svg.style import Style
from .geometry import Box, Frame, flattened, frame, path_bounds
from .items import RECTANGLE, Geometry, Outline, Picture, Preset, Shape, outline_shape
from .outline import basic_shape, drawn_path, rectangle_path
from .polygon import TooManyEdges, intersection, simplified
from .rounded_form import cut_from
from .view import unit_box


DEEPEST = 20


class Region(NamedTuple):
    """The area through which things are seen, in page coordinates."""

    path: Path
    box: Box
    preset: Preset | None = None
    frame: Frame | None = None
    """Set together with the preset that fills it."""

    @property
    def geometry(self) -> Geometry:
        return self.preset or Outline(self.path)

    @property
    def is_upright_rectangle(self) -> bool:
        return self.preset == RECTANGLE and self.frame.turn % 90 == 0

    def shows_all_of(self, box: Box) -> bool:
        if not self.box.contains(box, 0.5):
            return False
        if self.is_upright_rectangle:
            return True
        # Half a pixel off is no cut, and an area of nothing but the box itself has four corners.
        inner = Box(box.x + 0.5, box.y + 0.5, max(0.01, box.width - 1), max(0.01, box.height - 1))
        seen = intersection(rectangle_path(inner), self.path)
        return len(seen) == 5 and path_bounds(seen).contains(inner, 0.05)


def region(document: Document, element: Element, target: Box, matrix: Matrix) -> Region | None:
    """The area of a `clipPath` on something whose local box is `target`."""
    if element.get("clipPathUnits") == "objectBoundingBox":
        matrix = matrix @ unit_box(target)
    style = document.style(element)
    parts = list(_parts(document, element, style, matrix @ transform(element, style)))
    if not parts:
        return None
    if len(parts) == 1:
        return parts[0]
    return area_region(simplified([segment for part in parts for segment in part.path]))


def _parts(
    document: Document, children: Iterable[Element], parent_style: Style, matrix: Matrix, depth: int = 0
) -> Iterator[Region]:
    for child in children:
        if not isinstance(child.tag, str) or depth > DEEPEST:
            continue
        style = document.style(child, parent_style)
        if not style.displayed:
            continue
        here = matrix @ transform(child, style)
        if local_name(child) == "use" and (target := document.linked(child)) is not None:
            yield from _parts(document, [target], style, here, depth + 1)
        elif local_name(child) == "g":
            yield from _parts(document, child, style, here, depth + 1)
        elif shape := basic_shape(child, style, Box(*document.view_box)):
            path = transformed(shape.path, here)
            if shape.preset and here.keeps_right_angles:
                yield Region(path, path_bounds(path), shape.preset, frame(shape.box, here))
            else:
                yield area_region(path)


def area_region(path: Path) -> Region:
    """Whatever lies within a path."""
    return Region(path, path_bounds(path) if path else Box(0, 0, 0, 0))


def both(first: Region | None, second: Region | None) -> Region | None:
    """The area that two clip paths leave; None stands for no clipping."""
    if first is None or second is None:
        return first or second
    if first.shows_all_of(second.box):
        return second
    if second.shows_all_of(first.box):
        return first
    return (
        rectangle_region(first.box.overlap(second.box) or Box(0, 0, 0, 0))
        if (first.is_upright_rectangle and second.is_upright_rectangle)
        else area_region(intersection(first.path, second.path))
    )


def rectangle_region(box: Box) -> Region:
    return Region(rectangle_path(box), box, RECTANGLE, Frame(box))


def clipped_shape(shape: Shape, seen: Region) -> list[Shape]:
    """The parts of a shape that are seen: its area, and its stroke as a line of its own."""
    bounds = shape.bounds
    grown = bounds.grown(shape.stroke.width / 2 if shape.stroke else 0.0)
    if not seen.box.overlap(Box(grown.x, grown.y, grown.width + 0.01, grown.height + 0.01)):
        return []
    if seen.shows_all_of(grown):
        return [shape]
    path = drawn_path(shape)
    parts = []
    if shape.fill:
        if seen.is_upright_rectangle and shape.geometry == RECTANGLE and shape.frame.turn % 90 == 0:
            box = seen.box.overlap(bounds)
            parts += [replace(shape, frame=Frame(box), stroke=None)] if box else []
        elif path_bounds(path).contains(seen.box, 0.5) and shape.geometry == RECTANGLE and not shape.frame.turn % 90:
            parts.append(replace(shape, frame=seen.frame or Frame(seen.box), geometry=seen.geometry, stroke=None))
        elif area := _cut_from_rounded(shape, seen) or intersection(path, seen.path):
            parts.append(outline_shape(shape.label, area, fill=shape.fill, effects=shape.effects))
    if shape.stroke and (line := _inside(path, seen.path)):
        parts.append(outline_shape(shape.label, line, stroke=shape.stroke))
    return parts


def _cut_from_rounded(shape: Shape, seen: Region) -> Path | None:
    """The part of an upright rectangle that lies in one with round corners, such as the track of a progress bar."""
    if shape.geometry != RECTANGLE or shape.frame.turn % 90 or not seen.preset or seen.preset.name != "roundRect":
        return None
    box = seen.box.overlap(shape.bounds)
    radius = seen.preset.adjustments[0][1] / 100000 * min(seen.box.width, seen.box.height)
    return cut_from(seen.box, radius, box) if box and not seen.frame.turn % 90 else None


def clipped_picture(picture: Picture, seen: Region) -> Picture | None:
    """The picture cropped to the seen box, in the shape of the clip path."""
    if seen.shows_all_of(picture.bounds):
        return picture
    if picture.geometry != RECTANGLE:
        return picture if seen.box.overlap(picture.bounds) else None
    if picture.frame != Frame(picture.frame.box):
        return _clipped_turned(picture, seen)
    whole = picture.frame.box
    if not whole.contains(seen.box, 0.5):
        area = intersection(rectangle_path(whole), seen.path)
        if not area:
            return None
        box = whole.overlap(seen.box)
        seen = rectangle_region(box) if seen.is_upright_rectangle else area_region(area)
    if seen.frame and seen.frame.turn:
        seen = Region(seen.path, seen.box)
    left, top, right, bottom = picture.crop
    across, down = (1 - left - right) / whole.width, (1 - top - bottom) / whole.height
    crop = (
        left + (seen.box.x - whole.x) * across,
        top + (seen.box.y - whole.y) * down,
        right + (whole.right - seen.box.right) * across,
        bottom + (whole.bottom - seen.box.bottom) * down,
    )
    return replace(picture, frame=Frame(seen.box), geometry=seen.geometry, crop=crop)


def _clipped_turned(picture: Picture, seen: Region) -> Picture | None:
    """Crops a turned picture as if it lay upright and the clip path had been turned the other way."""
    matrix = picture.frame.matrix
    upright = replace(picture, frame=Frame(picture.frame.box))
    clipped = clipped_picture(upright, _seen_through(seen, matrix.inverse()))
    if not clipped:
        return None
    place, box = frame(clipped.frame.box, matrix), clipped.frame.box
    geometry = clipped.geometry
    if isinstance(geometry, Outline):
        geometry = Outline(transformed(geometry.path, translation(place.box.x - box.x, place.box.y - box.y)))
    return replace(clipped, frame=place, geometry=geometry)


def _seen_through(region: Region, matrix: Matrix) -> Region:
    """The same area for someone who sees the page through `matrix`."""
    path = transformed(region.path, matrix)
    placed = frame(region.frame.box, matrix @ region.frame.matrix) if region.frame else None
    if not placed or placed.turn % 180:
        return area_region(path)
    # All presets of clip paths look the same from behind and upside down.
    return Region(path, path_bounds(path), region.preset, Frame(placed.box))


def _inside(path: Path, area: Path) -> Path:
    """The stretches of a line that run inside an area."""
    edges = [(a, b) for ring in flattened(area, 0.05) for a, b in zip(ring, ring[1:] + ring[:1]) if a != b]
    chains = flattened(path, 0.05)
    if len(edges) * sum(map(len, chains)) > 2_000_000:
        raise TooManyEdges
    seen: Path = []
    for chain in chains:
        pen_down = False
        for a, b in zip(chain, chain[1:]):
            cuts = sorted({0.0, 1.0, *_crossings(a, b, edges)})
            for start, end in zip(cuts, cuts[1:]):
                middle = (start + end) / 2
                if not _encloses(edges, a[0] + (b[0] - a[0]) * middle, a[1] + (b[1] - a[1]) * middle):
                    pen_down = False
                    continue
                if not pen_down:
                    seen.append(("M", a[0] + (b[0] - a[0]) * start, a[1] + (b[1] - a[1]) * start))
                seen.append(("L", a[0] + (b[0] - a[0]) * end, a[1] + (b[1] - a[1]) * end))
                pen_down = True
    return seen


def _crossings(a, b, edges) -> list[float]:
    """Where the line from a to b meets the edges, as shares of its length."""
    found = []
    dx, dy = b[0] - a[0], b[1] - a[1]
    for c, d in edges:
        ex, ey = d[0] - c[0], d[1] - c[1]
        across = dx * ey - dy * ex
        if across:
            t = ((c[0] - a[0]) * ey - (c[1] - a[1]) * ex) / across
            u = ((c[0] - a[0]) * dy - (c[1] - a[1]) * dx) / across
            if 0 < t < 1 and 0 <= u <= 1:
                found.append(t)
    return found


def _encloses(edges: Sequence, x: float, y: float) -> bool:
    turns = 0
    for (ax, ay), (bx, by) in edges:
        if (ay <= y) != (by <= y) and ax + (bx - ax) * (y - ay) / (by - ay) > x:
            turns += 1 if by > ay else -1
    return turns != 0
