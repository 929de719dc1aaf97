"""Workbooks, read row by row: a small file may hold a million of them."""
