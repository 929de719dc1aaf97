import { fileURLToPath } from "node:url"
import { Effect } from "effect"
import type * as Agent from "../../agent/Agent.ts"
import { evaluate, type Ruleset } from "../../permission/PermissionRule.ts"
import { assertExternalDirectory } from "../assertExternalDirectory.ts"
import { locate } from "../locate.ts"
import type { PromptPart } from "../PromptOperations.ts"
import type { ToolContext } from "../ToolContext.ts"

/**
 * Whatever a prompt points at is read without asking, and an agent that it names may be started. So a prompt that a model
 * wrote can hold only what the model may read itself, and agents that its reader may start anyway.
 */
export const permittedParts = Effect.fnUntraced(function* (
  parts: ReadonlyArray<PromptPart>,
  context: Pick<ToolContext, "ask">,
  reader: { readonly permission: Ruleset; readonly agents: ReadonlyArray<Agent.Info> },
) {
  for (const part of parts) {
    if (part.type !== "file") continue
    const { path, subjects } = yield* locate(fileURLToPath(part.url))
    const kind = part.mime === "application/x-directory" ? "directory" : "file"
    yield* assertExternalDirectory(context, path, { kind })
    yield* context.ask({ permission: "read", patterns: subjects, always: ["*"], metadata: {} })
  }
  const isOffered = (name: string) =>
    reader.agents.some((agent) => agent.name === name && agent.mode !== "primary") &&
    evaluate("task", name, reader.permission).action === "allow"
  return parts.filter((part) => part.type !== "agent" || isOffered(part.name))
})
