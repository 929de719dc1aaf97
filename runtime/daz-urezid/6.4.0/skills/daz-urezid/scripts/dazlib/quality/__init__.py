"""The rules that pages must keep: one set for the quality checker and for the export."""
