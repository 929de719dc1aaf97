"""Decks whose texts, cells and values are changed on pages, while everything else stays as it is.

`convert.py` makes the pages, `export.py` writes what has changed on them back into the deck.
"""
