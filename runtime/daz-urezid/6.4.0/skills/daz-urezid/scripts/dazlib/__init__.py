"""What the scripts of this pack share. Nothing here is meant to be installed or imported from outside."""
