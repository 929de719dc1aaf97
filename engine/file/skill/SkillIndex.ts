/** What a server says about the skills that it offers, and which of them can be taken. */
import { resolve } from "node:path"
import { Schema } from "effect"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { isSafeName, isSafeRelativePath } from "./isSafeRelativePath.ts"

export const IndexSkill = Schema.Struct({
  name: Schema.String,
  version: optionalOmitted(Schema.String),
  /** Relative to the skill's own directory on the server. */
  files: Schema.Array(Schema.String),
})
export type IndexSkill = typeof IndexSkill.Type

export const Index = Schema.Struct({ skills: Schema.Array(IndexSkill) })

export const versionMarker = ".tessaret-version"

/** A file of a skill: where it is, and where it belongs below the skill's directory. */
export interface SkillFile {
  readonly path: string
  readonly url: string
}

export interface OfferedSkill {
  readonly name: string
  readonly version: string | undefined
  readonly directory: string
  readonly files: ReadonlyArray<SkillFile>
  /** One of these makes it a skill. */
  readonly mainFiles: ReadonlyArray<string>
}

const fileOf =
  (base: string, skill: string, directory: string) =>
  (path: string): SkillFile | undefined => {
    if (!isSafeRelativePath(path) || path === versionMarker) return undefined
    const root = new URL(`${encodeURIComponent(skill)}/`, base)
    const target = resolve(directory, path)
    if (target === directory || !FSUtil.contains(directory, target) || !URL.canParse(path, root.href)) return undefined
    const url = new URL(path, root)
    return url.origin === root.origin ? { path, url: url.href } : undefined
  }

/** The skill as it can be fetched into `root`; nothing when any part of it would lie elsewhere. */
export const offered = (
  base: string,
  root: string,
  { name, version, files }: IndexSkill,
  mainFiles: ReadonlyArray<string>,
): OfferedSkill | undefined => {
  if (!isSafeName(name)) return undefined
  const directory = resolve(root, name)
  const safe = files.map(fileOf(base, name, directory)).filter((file) => file !== undefined)
  return safe.length === files.length ? { name, version, directory, files: safe, mainFiles } : undefined
}
