import { dirname, isAbsolute, join } from "node:path"
import { Effect, Schema } from "effect"
import * as Ripgrep from "../file/ripgrep/Ripgrep.ts"
import * as Skill from "../file/skill/Skill.ts"
import { text } from "../prompt/text.ts"
import { fileLine, frameSkill } from "./frameSkill.ts"
import * as Tool from "./Tool.ts"

/** Enough for the model to see what kind of files a skill brings. */
const mostFiles = 10

export const SkillTool = Tool.define(
  "skill",
  Effect.gen(function* () {
    const skills = yield* Skill.Service
    const ripgrep = yield* Ripgrep.Service

    /** The skill that comes with the engine lies in no folder. */
    const filesOf = Effect.fnUntraced(function* ({ location }: Skill.Info, signal: AbortSignal) {
      if (!isAbsolute(location)) return []
      const cwd = dirname(location)
      const found = yield* ripgrep.find({ cwd, pattern: "!**/SKILL.md", hidden: true, limit: mostFiles, signal })
      return found.map(({ path }) => join(cwd, path))
    })

    return Tool.info({
      description: text("tools/skill"),
      parameters: Schema.Struct({
        name: Schema.String.annotate({ description: "The name of the skill from available_skills" }),
      }),
      execute: Effect.fnUntraced(function* ({ name }, { ask, abort }) {
        const skill = yield* skills.require(name)
        yield* ask({ permission: "skill", patterns: [name], always: [name], metadata: {} })
        const files = yield* filesOf(skill, abort)
        return {
          title: `Loaded skill: ${name}`,
          output: frameSkill(skill, files.length > 0 ? files.map(fileLine) : [""]),
          metadata: { name, dir: dirname(skill.location) },
        }
      }),
    })
  }),
)
