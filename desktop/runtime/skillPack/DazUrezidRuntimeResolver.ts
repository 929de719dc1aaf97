import { renameSync } from "node:fs"
import { mkdir, mkdtemp, rm } from "node:fs/promises"
import { dirname, isAbsolute, join } from "node:path"
import { requireAbsolute } from "../../files/paths.ts"
import {
  type DazUrezidCapability,
  type DazUrezidProjectRef,
  dazUrezidProjectRefSchema,
} from "@vantelo/contracts/runtimeStatus"
import { onceReleased } from "../../files/onceReleased.ts"
import { DazUrezidAdapterError } from "../DazUrezidAdapterError.ts"
import { removeAbandonedInstallations } from "../installation/abandonedInstallations.ts"
import { isPresent } from "../presence.ts"
import { copyDirectoryConcurrent } from "../trees/copyDirectoryConcurrent.ts"
import type { DazUrezidManifest, DazUrezidVersion } from "./dazUrezidManifestSchema.ts"
import { validateSkillRoot } from "./validateSkillRoot.ts"

/** Where a version folder holds the skill pack. */
const SKILL_PATH = join("skills", "daz-urezid")

/** Brings a version that the application wasn't shipped with. */
export interface DazUrezidAcquirer {
  readonly acquire: (request: {
    readonly version: string
    readonly repo: string
    readonly tag: string
    readonly commit: string
    readonly requiredSubpath: string
    /** An empty folder for the content of `requiredSubpath`. */
    readonly destinationSkillRoot: string
  }) => Promise<void>
}

export interface DazUrezidRuntimeResolverOptions {
  readonly manifest: DazUrezidManifest
  readonly userDataRoot: string
  /** Holds the versions of the skill pack that the application was shipped with. */
  readonly bundledRoot: string
  readonly acquirer?: DazUrezidAcquirer | undefined
}

export interface ResolvedDazUrezidRuntime {
  readonly version: string
  /** Proved just now, and without links. */
  readonly skillRoot: string
  readonly capabilities: readonly DazUrezidCapability[]
}

/** Finds the skill pack of the version with which a project was made, and installs it on first use. */
export class DazUrezidRuntimeResolver {
  readonly #manifest: DazUrezidManifest
  readonly #versions: ReadonlyMap<string, DazUrezidVersion>
  readonly #userDataRoot: string
  readonly #bundledRoot: string
  readonly #acquirer: DazUrezidAcquirer | undefined
  readonly #installations = new Map<string, Promise<string>>()

  constructor({ manifest, userDataRoot, bundledRoot, acquirer }: DazUrezidRuntimeResolverOptions) {
    this.#manifest = manifest
    this.#versions = new Map(Object.entries(manifest.versions))
    this.#userDataRoot = requireAbsolute("userDataRoot", userDataRoot)
    this.#bundledRoot = requireAbsolute("bundledRoot", bundledRoot)
    this.#acquirer = acquirer
  }

  async resolve(project: DazUrezidProjectRef): Promise<ResolvedDazUrezidRuntime> {
    const { dazUrezidVersion: version } = requireProjectRef(project)
    const entry = this.#versions.get(version)
    if (!entry) {
      const message = `DAZ Urezid version is not declared in the manifest: ${version}`
      throw new DazUrezidAdapterError("UNSUPPORTED_VERSION", message)
    }
    const skillRoot = await this.#resolveSkillRoot(version, entry)
    return Object.freeze({ version, skillRoot, capabilities: Object.freeze([...entry.capabilities]) })
  }

  /** An installed pack that was damaged is refused here and repaired by the next start of the application. */
  async #resolveSkillRoot(version: string, entry: DazUrezidVersion): Promise<string> {
    const versionRoot = join(this.#userDataRoot, "runtime", "daz-urezid", version)
    if (await isPresent(versionRoot)) return this.#validateInstalled(versionRoot, entry)
    const underWay = this.#installations.get(version)
    if (underWay) return underWay
    const installation = this.#install(version, entry, versionRoot)
    this.#installations.set(version, installation)
    try {
      return await installation
    } finally {
      this.#installations.delete(version)
    }
  }

  /** The version folder appears complete and proved, or not at all. */
  async #install(version: string, entry: DazUrezidVersion, versionRoot: string): Promise<string> {
    const parent = dirname(versionRoot)
    let temporary: string | undefined
    try {
      await mkdir(parent, { recursive: true })
      await removeAbandonedInstallations(parent)
      temporary = await mkdtemp(join(parent, `.${version}.install-${process.pid}-`))
      await this.#fetch(version, entry, join(temporary, SKILL_PATH))
      await validateSkillRoot(join(temporary, SKILL_PATH), temporary, entry)
      await place(temporary, versionRoot)
      return await this.#validateInstalled(versionRoot, entry)
    } catch (cause) {
      if (cause instanceof DazUrezidAdapterError) throw cause
      const message = `Failed to install DAZ Urezid runtime ${version}`
      throw new DazUrezidAdapterError("RUNTIME_INSTALL_FAILED", message, { cause })
    } finally {
      if (temporary) await rm(temporary, { recursive: true, force: true })
    }
  }

  async #fetch(version: string, entry: DazUrezidVersion, destinationSkillRoot: string): Promise<void> {
    const shipped = join(this.#bundledRoot, version, SKILL_PATH)
    if (await isPresent(shipped)) {
      await validateSkillRoot(shipped, this.#bundledRoot, entry)
      await mkdir(dirname(destinationSkillRoot))
      await copyDirectoryConcurrent(shipped, destinationSkillRoot)
      return
    }
    if (!this.#acquirer) {
      throw new DazUrezidAdapterError("RUNTIME_NOT_FOUND", `DAZ Urezid runtime is not installed: ${version}`)
    }
    await mkdir(destinationSkillRoot, { recursive: true })
    const { repo, required_subpath: requiredSubpath } = this.#manifest
    const { tag, commit } = entry
    await this.#acquirer.acquire({ version, repo, tag, commit, requiredSubpath, destinationSkillRoot })
  }

  #validateInstalled(versionRoot: string, entry: DazUrezidVersion) {
    return validateSkillRoot(join(versionRoot, SKILL_PATH), this.#userDataRoot, entry)
  }
}

/** The reference as far as it can be judged without looking at the project's folder. */
export const requireProjectRef = (project: DazUrezidProjectRef): DazUrezidProjectRef => {
  const parsed = dazUrezidProjectRefSchema.safeParse(project)
  if (!parsed.success) {
    const options = { cause: parsed.error }
    throw new DazUrezidAdapterError("INVALID_PROJECT_PATH", "Invalid project runtime reference", options)
  }
  if (!isAbsolute(parsed.data.projectPath)) {
    throw new DazUrezidAdapterError("INVALID_PROJECT_PATH", "Project path must be absolute")
  }
  return parsed.data
}

/** Another process may have been faster: then its folder counts. */
const place = async (temporary: string, versionRoot: string) => {
  try {
    onceReleased(() => renameSync(temporary, versionRoot))
  } catch (failure) {
    if (!(await isPresent(versionRoot))) throw failure
  }
}
