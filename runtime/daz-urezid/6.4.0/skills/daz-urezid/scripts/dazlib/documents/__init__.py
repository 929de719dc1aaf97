"""Documents that people bring along, as Markdown."""
