import { pythonExecutable } from "../runtime/testing/pythonExecutable.ts"

/** A Python that doesn't begin to write a deck while the file is there. */
export const heldPython = (holding: string) => `#!/bin/sh
case "$*" in *svg_to_pptx*) while [ -e "${holding}" ]; do sleep 0.1; done;; esac
exec "${pythonExecutable}" "$@"`
