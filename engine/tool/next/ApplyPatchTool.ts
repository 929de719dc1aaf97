import { Effect, Schema } from "effect"
import * as FileMutation from "../../file/FileMutation.ts"
import type { Target } from "../../file/LocationMutation.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { FileDiff } from "../../git/FileDiff.ts"
import { ToolFailure } from "../../llm/LLMError.ts"
import * as FileChanges from "../edit/FileChanges.ts"
import type { Hunk } from "../patch/Hunk.ts"
import * as Patch from "../patch/Patch.ts"
import { withFinalLineFeed } from "../patch/prepareChanges.ts"
import { fileDiffOf } from "./fileDiffOf.ts"
import { readTarget } from "./readTarget.ts"
import * as RunnerTool from "./RunnerTool.ts"
import * as ToolAccess from "./ToolAccess.ts"
import * as ToolRegistry from "./ToolRegistry.ts"

export const name = "apply_patch"

export const Input = Schema.Struct({
  patchText: Schema.String.annotate({
    description: "The full patch text describing add, update, and delete operations",
  }),
})

export const Applied = Schema.Struct({
  type: Schema.Literals(["add", "update", "delete"]),
  resource: Schema.String,
  target: Schema.String,
})
export type Applied = typeof Applied.Type

export const Output = Schema.Struct({ applied: Schema.Array(Applied), files: Schema.Array(FileDiff) })

const letters = { add: "A", update: "M", delete: "D" } as const

export const toModelOutput = ({ applied }: Pick<typeof Output.Type, "applied">): string =>
  ["Applied patch sequentially:", ...applied.map(({ type, resource }) => `${letters[type]} ${resource}`)].join("\n")

const refuse = (message: string) => new ToolFailure({ message })

const hunksOf = Effect.fnUntraced(function* (patchText: string) {
  if (patchText.trim() === "") return yield* refuse("patchText is required")
  const { hunks } = yield* Effect.fromResult(Patch.parseStrictly(patchText)).pipe(
    Effect.mapError(({ message }) => refuse(`apply_patch verification failed: Error: ${message}`)),
  )
  if (hunks.length === 0) return yield* refuse("patch rejected: empty patch")
  if (hunks.some((hunk) => hunk.type === "update" && hunk.move_path !== undefined))
    return yield* refuse("apply_patch moves are not supported yet")
  return hunks
})

interface Operation {
  readonly hunk: Hunk
  readonly target: Target
  readonly diff: FileDiff
  readonly apply: Effect.Effect<FileMutation.Result, unknown>
}

const make = Effect.gen(function* () {
  const access = yield* ToolAccess.Service
  const files = yield* FSUtil.Service
  const mutation = yield* FileMutation.Service

  const prepare = Effect.fnUntraced(function* (hunk: Hunk, target: Target) {
    const { resource } = target
    const operation = { hunk, target }
    if (hunk.type === "add") {
      const content = withFinalLineFeed(hunk.contents)
      const diff = fileDiffOf(resource, "added", "", content)
      return { ...operation, diff, apply: mutation.create({ target, content }) } satisfies Operation
    }
    const before = yield* readTarget(files, target)
    if (hunk.type === "delete") {
      const diff = fileDiffOf(resource, "deleted", before.text, "")
      return { ...operation, diff, apply: mutation.remove({ target }) } satisfies Operation
    }
    const old = FileMutation.joinBom(yield* FileChanges.textOf(resource, before), before.bom)
    const { content: text, bom } = yield* Effect.fromResult(
      Patch.deriveNewContentsFromChunks(hunk.path, hunk.chunks, old),
    )
    const change = { target, expected: before.bytes, content: FileMutation.joinBom(text, bom) }
    const diff = fileDiffOf(resource, "modified", before.text, text)
    return { ...operation, diff, apply: mutation.writeIfUnchanged(change) } satisfies Operation
  })

  /** What was done before a failure stays, and the model hears of it. */
  const applyAll = Effect.fnUntraced(function* (operations: ReadonlyArray<Operation>) {
    const applied: Array<Applied> = []
    for (const { hunk, apply } of operations) {
      const { path, type } = hunk
      const done = applied.map(({ resource }) => resource).join(", ")
      const { resource, target } = yield* Effect.mapError(apply, () =>
        refuse(
          applied.length === 0
            ? `Unable to apply patch at ${path}`
            : `Patch partially applied before failing at ${path}. Applied: ${done}`,
        ),
      )
      applied.push({ type, resource, target })
    }
    return applied
  })

  const tool = RunnerTool.make({
    description:
      "Apply one patch that adds, updates and deletes files. All targets are resolved and approved before the contents of any are read. The operations apply one after another: when a later one fails, the earlier ones stay applied, and the failure names them. Moves and atomic rollback are not supported.",
    input: Input,
    output: Output,
    toModelOutput: (_, output: typeof Output.Type) => [{ type: "text", text: toModelOutput(output) }],
    execute: Effect.fnUntraced(
      function* ({ patchText }, context) {
        const hunks = yield* hunksOf(patchText)
        const targets = yield* access.locateAll(
          context,
          hunks.map(({ path }) => path),
        )
        const resources = [...new Set(targets.map(({ resource }) => resource))]
        yield* access.ask(context, { action: "edit", resources, save: ["*"] })
        const operations = yield* Effect.forEach(hunks, (hunk, index) =>
          Effect.mapError(prepare(hunk, targets[index]!), () => refuse(`Unable to apply patch at ${hunk.path}`)),
        )
        return { applied: yield* applyAll(operations), files: operations.map(({ diff }) => diff) }
      },
      (work) => ToolAccess.orFail(work, "Unable to apply patch at patch"),
    ),
  })
  return RunnerTool.withPermission(tool, "edit")
})

export const node = makeLocationNode({
  name: "tool/apply-patch",
  layer: ToolRegistry.offering(name, make),
  deps: [ToolRegistry.node, ToolAccess.node, FileMutation.node, FSUtil.node],
})
