"""The last look at a deck before somebody sends it."""
