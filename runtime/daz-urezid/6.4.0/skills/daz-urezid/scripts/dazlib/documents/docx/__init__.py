"""Word documents, read as the format means them and not as one program writes them."""
