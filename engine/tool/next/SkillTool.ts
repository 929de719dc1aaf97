import { basename, dirname } from "node:path"
import { Effect, Schema } from "effect"
import * as SkillV2 from "../../file/skill/SkillV2.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { ToolFailure } from "../../llm/LLMError.ts"
import { text } from "../../prompt/text.ts"
import { fileLine, frameSkill } from "../frameSkill.ts"
import * as RunnerTool from "./RunnerTool.ts"
import * as ToolAccess from "./ToolAccess.ts"
import * as ToolRegistry from "./ToolRegistry.ts"

export const name = "skill"

export const description = text("tools/skill").replace(/(the|your) system prompt/g, "the system context")

export const Input = Schema.Struct({
  name: Schema.String.annotate({ description: "The name of the skill from the available skills list" }),
})

export const Output = Schema.Struct({ name: Schema.String, directory: Schema.String, output: Schema.String })

/** Enough for the model to see what kind of files a skill brings. */
const FILE_LIMIT = 10

const ownFile = "SKILL.md"

export const toModelOutput = (skill: SkillV2.Info, files: ReadonlyArray<string>): string =>
  frameSkill(skill, files.map(fileLine))

const make = Effect.gen(function* () {
  const access = yield* ToolAccess.Service
  const files = yield* FSUtil.Service
  const skills = yield* SkillV2.Service

  /** Only a skill with a folder of its own has files. */
  const filesOf = Effect.fnUntraced(function* ({ location }: SkillV2.Info) {
    if (basename(location) !== ownFile) return []
    const found = yield* files.glob("**/*", { cwd: dirname(location), absolute: true, dot: true, include: "file" })
    return found
      .filter((file) => basename(file) !== ownFile)
      .toSorted()
      .slice(0, FILE_LIMIT)
  })

  return RunnerTool.make({
    description,
    input: Input,
    output: Output,
    toModelOutput: (_, { output }: typeof Output.Type) => [{ type: "text", text: output }],
    execute: Effect.fnUntraced(
      function* ({ name: wanted }, context) {
        const skill = (yield* skills.list()).find((each) => each.name === wanted)
        if (!skill) return yield* new ToolFailure({ message: `Unable to load skill ${wanted}` })
        yield* access.ask(context, { action: name, resources: [wanted], save: [wanted] })
        return { name: wanted, directory: dirname(skill.location), output: toModelOutput(skill, yield* filesOf(skill)) }
      },
      (work, { name: wanted }) => ToolAccess.orFail(work, `Unable to load skill ${wanted}`),
    ),
  })
})

export const node = makeLocationNode({
  name: "tool/skill",
  layer: ToolRegistry.offering(name, make),
  deps: [ToolRegistry.node, ToolAccess.node, SkillV2.node, FSUtil.node],
})
