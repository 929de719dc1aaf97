import { dirname } from "node:path"

interface Skill {
  readonly name: string
  readonly content: string
  /** The path of its file. */
  readonly location: string
}

export const fileLine = (file: string): string => `<file>${file}</file>`

/** A skill as a model reads it. */
export const frameSkill = ({ name, content, location }: Skill, files: ReadonlyArray<string>): string =>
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
    ...files,
    "</skill_files>",
    "</skill_content>",
  ].join("\n")
