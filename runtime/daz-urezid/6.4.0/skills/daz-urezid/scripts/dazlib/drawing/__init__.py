"""What a page shows, in pixels of the page: SVG resolved into things that an office program knows."""
