"""What a template's author learns of a sample deck: its look, without what it says."""
