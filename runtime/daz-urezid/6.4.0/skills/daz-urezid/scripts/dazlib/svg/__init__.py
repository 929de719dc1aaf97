"""SVG as it is written: elements, styles, colours, lengths, transforms and path data."""
