import { basename, dirname, isAbsolute, relative, sep } from "node:path"
import { Effect, Schema } from "effect"
import * as Skill from "../file/skill/Skill.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import { text } from "../prompt/text.ts"
import * as Tool from "./Tool.ts"

/** Enough for the model to see what kind of files a skill brings. */
const mostFiles = 10

const isExtra = (directory: string) => (file: string) =>
  basename(file) !== "SKILL.md" && !relative(directory, file).split(sep).includes(".git")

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
    const { glob } = yield* FSUtil.Service

    /** The skill that comes with the engine lies in no folder. */
    const filesOf = Effect.fnUntraced(function* ({ location }: Skill.Info) {
      if (!isAbsolute(location)) return []
      const directory = dirname(location)
      const files = yield* glob("**/*", { cwd: directory, absolute: true, dot: true, include: "file" })
      return files.filter(isExtra(directory)).slice(0, mostFiles)
    })

    return Tool.info({
      description: text("tools/skill"),
      parameters: Schema.Struct({
        name: Schema.String.annotate({ description: "The name of the skill from available_skills" }),
      }),
      execute: Effect.fnUntraced(function* ({ name }, { ask }) {
        const skill = yield* skills.require(name)
        yield* ask({ permission: "skill", patterns: [name], always: [name], metadata: {} })
        return {
          title: `Loaded skill: ${name}`,
          output: toModelOutput(skill, yield* filesOf(skill)),
          metadata: { name, dir: dirname(skill.location) },
        }
      }),
    })
  }),
)
