"""What a deck says and how it looks, in a form by which an old deck and its new design can be compared."""
