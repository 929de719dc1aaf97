"""Why a page can't be read or drawn at all."""


class UnreadablePage(Exception):
    """One line for the page's author."""
