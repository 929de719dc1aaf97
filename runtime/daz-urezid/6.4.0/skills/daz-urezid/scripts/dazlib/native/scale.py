"""Where values lie on a drawn axis."""
from collections.abc import Sequence
from typing import NamedTuple


class Scale(NamedTuple):
    """A value lies at `zero` + `unit` · value, in pixels of the page."""

    zero: float
    unit: float

    def at(self, value: float) -> float:
        return self.zero + self.unit * value

    def value(self, place: float) -> float:
        # A trace beside zero would be a value of its own.
        return float(f"{round(place - self.zero, 3) / self.unit:.4g}")


def scale_through(pairs: Sequence[tuple[float, float]], tolerance: float) -> Scale | None:
    """The scale on which all (value, place) pairs lie to within `tolerance` pixels, if there is one."""
    if len({value for value, _ in pairs}) < 2:
        return None
    mean_value, mean_place = (sum(column) / len(pairs) for column in zip(*pairs))
    spread = sum((value - mean_value) ** 2 for value, _ in pairs)
    unit = sum((value - mean_value) * (place - mean_place) for value, place in pairs) / spread
    scale = Scale(mean_place - unit * mean_value, unit)
    return scale if unit and all(abs(scale.at(value) - place) <= tolerance for value, place in pairs) else None
