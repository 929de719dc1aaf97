/** Which files a tool call has changed, as far as that can be told. */
import type { ToolPart } from "../session/record/Part.ts"

type Call = Pick<ToolPart, "tool" | "state">
type Metadata = Readonly<Record<string, any>>

const none = () => []

/** Paths as the call tells them. All other tools, such as the shell, may change anything. */
const filesOf: Readonly<Record<string, (metadata: Metadata) => ReadonlyArray<unknown>>> = {
  ...Object.fromEntries(
    ["read", "glob", "grep", "webfetch", "websearch", "question", "todowrite", "skill", "invalid"].map((name) => [
      name,
      none,
    ]),
  ),
  edit: ({ filediff }) => [filediff?.file],
  write: ({ filepath }) => [filepath],
  apply_patch: ({ files }) =>
    Array.isArray(files)
      ? files.flatMap(({ filePath, movePath }) => (movePath === undefined ? [filePath] : [filePath, movePath]))
      : [undefined],
}

/** Nothing if one of the calls can't tell. */
export const changedFiles = (calls: ReadonlyArray<Call>): ReadonlyArray<string> | undefined => {
  const files = calls.flatMap(({ tool, state }) => {
    const known = Object.hasOwn(filesOf, tool) ? filesOf[tool] : undefined
    if (known === none) return []
    return known && state.status === "completed" ? known(state.metadata) : [undefined]
  })
  return files.every((file) => typeof file === "string") ? files : undefined
}
