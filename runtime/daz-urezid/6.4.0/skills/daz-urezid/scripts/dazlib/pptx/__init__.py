"""The parts of a PowerPoint file, written as text: fast, and in the order that the schemas ask for."""
