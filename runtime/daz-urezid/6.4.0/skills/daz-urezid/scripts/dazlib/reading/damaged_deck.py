"""Why a deck can't be read."""
from ..command import Failure


class DamagedDeck(Failure):
    """Ends a script unless somebody means to tell of the damage."""
