"""Tests of the skill pack, beside it and not inside: the pack is copied and hashed as a whole.

Run all with: /usr/bin/python3 -m unittest discover -s runtime/tests -t runtime
"""
import sys
from pathlib import Path

HERE = Path(__file__).resolve().parent
PACK = next(HERE.parent.glob("daz-urezid/*/skills/*/"))
SCRIPTS = PACK / "scripts"

sys.path.insert(0, str(SCRIPTS))
sys.dont_write_bytecode = True
