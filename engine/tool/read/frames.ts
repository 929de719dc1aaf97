/** What a read gives the model: a frame that says what it sees, and how to see more. */
import { type Lines, MAX_BYTES_LABEL } from "./LineWindow.ts"
import type { Page } from "./listDirectory.ts"

const noteOn = ({ lines, offset, count, cut, more }: Lines) => {
  const next = offset + lines.length
  const shown = `Showing lines ${offset}-${next - 1}`
  if (cut) return `(Output capped at ${MAX_BYTES_LABEL}. ${shown}. Use offset=${next} to continue.)`
  return more ? `(${shown} of ${count}. Use offset=${next} to continue.)` : `(End of file - total ${count} lines)`
}

export const frameFile = (path: string, window: Lines, instructions: ReadonlyArray<string>): string => {
  const lines = window.lines.map((line, index) => `${window.offset + index}: ${line}`)
  const file = `<path>${path}</path>\n<type>file</type>\n<content>\n${lines.join("\n")}\n\n${noteOn(window)}\n</content>`
  if (instructions.length === 0) return file
  return `${file}\n\n<system-reminder>\n${instructions.join("\n\n")}\n</system-reminder>`
}

export const frameDirectory = (path: string, { entries, offset, total, truncated }: Page): string => {
  const note = truncated
    ? `(Showing ${entries.length} of ${total} entries. Use 'offset' parameter to read beyond entry ${offset + entries.length})`
    : `(${total} entries)`
  return [`<path>${path}</path>`, "<type>directory</type>", "<entries>", ...entries, `\n${note}`, "</entries>"].join(
    "\n",
  )
}
