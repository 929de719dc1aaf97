import { Effect } from "effect"
import type { ToolContext } from "../ToolContext.ts"
import type * as FileChanges from "./FileChanges.ts"

interface Proposal {
  readonly path: string
  /** Its names for rules. */
  readonly subjects: ReadonlyArray<string>
  readonly before: FileChanges.Present | undefined
  readonly after: FileChanges.Content
  readonly diff: string
}

/** Changes one file once the user has agreed. Gives the text that it holds then. */
export const changeFile = Effect.fnUntraced(function* (
  changes: FileChanges.Interface,
  { ask }: Pick<ToolContext, "ask">,
  { path, subjects, before, after, diff }: Proposal,
) {
  yield* ask({ permission: "edit", patterns: subjects, always: ["*"], metadata: { filepath: path, diff } })
  yield* changes.commit([{ path, before, after }])
  const text = yield* changes.finish(path, after)
  yield* changes.announce(path, before ? "change" : "add")
  return text
})
