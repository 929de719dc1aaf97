import { dirname, isAbsolute, join } from "node:path"
import { Effect, Schema } from "effect"
import * as Ripgrep from "../file/ripgrep/Ripgrep.ts"
import * as Skill from "../file/skill/Skill.ts"
import { text } from "../prompt/text.ts"
import * as Tool from "./Tool.ts"

/** Enough for the model to see what kind of files a skill brings. */
const mostFiles = 10

/** A skill as a model reads it. */
export const toModelOutput = ({ name, content, location }: Skill.Info, files: ReadonlyArray<string>): string =>
  [
    `<skill_content name="${name}">`,
    `# Skill: ${name}`,
    "",
    content.trim(),
    "",
    `Base directory for this skill: ${dirname(location)}`,
    "Relative paths in this skill (e.g., scripts/, reference/) are relative to this base directory.",
    "Note: file list is sampled.",
    "",
    "<skill_files>",
    files.map((file) => `<file>${file}</file>`).join("\n"),
    "</skill_files>",
    "</skill_content>",
  ].join("\n")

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
        return {
          title: `Loaded skill: ${name}`,
          output: toModelOutput(skill, yield* filesOf(skill, abort)),
          metadata: { name, dir: dirname(skill.location) },
        }
      }),
    })
  }),
)
