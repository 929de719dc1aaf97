"""PDF documents: what their pages show, read in the order in which people read it."""
