"""Decks that others made, read as an office program shows them. `read_deck` in `deck.py` is where to begin."""
