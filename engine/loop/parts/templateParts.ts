/** Finds what a text names by `@`: files and folders of the project, and agents. */
import { join, resolve } from "node:path"
import { pathToFileURL } from "node:url"
import { Effect } from "effect"
import * as Agent from "../../agent/Agent.ts"
import * as ConfigMarkdown from "../../config/ConfigMarkdown.ts"
import * as Global from "../../foundation/environment/Global.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import type { InstanceContext } from "../../foundation/instance/InstanceRef.ts"
import * as InstanceState from "../../foundation/instance/InstanceState.ts"
import { projectRoot } from "../../foundation/instance/projectRoot.ts"
import type { PartInput } from "../PromptInput.ts"

const placeOf = (reference: string, instance: InstanceContext) =>
  reference.startsWith("~/") ? join(Global.Path.home, reference.slice(2)) : resolve(projectRoot(instance), reference)

export const templateParts = Effect.gen(function* () {
  const agents = yield* Agent.Service
  const files = yield* FSUtil.Service

  const partFor = Effect.fnUntraced(function* (reference: string, instance: InstanceContext) {
    const path = placeOf(reference, instance)
    const found = yield* Effect.orElseSucceed(files.stat(path), () => undefined)
    if (found) {
      const mime = found.type === "Directory" ? "application/x-directory" : "text/plain"
      return { type: "file" as const, url: pathToFileURL(path).href, filename: reference, mime }
    }
    const agent = yield* agents.get(reference)
    return agent && { type: "agent" as const, name: agent.name }
  })

  return Effect.fnUntraced(function* (template: string): Effect.fn.Return<ReadonlyArray<PartInput>> {
    const instance = yield* InstanceState.context
    const references = new Set(ConfigMarkdown.files(template).flatMap(({ reference }) => reference || []))
    const parts = yield* Effect.forEach(references, (reference) => partFor(reference, instance), {
      concurrency: "unbounded",
    })
    return [{ type: "text", text: template }, ...parts.filter((part) => part !== undefined)]
  })
})
