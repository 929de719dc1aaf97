import { randomUUID } from "node:crypto"
import { constants, renameSync } from "node:fs"
import { copyFile, mkdir, readdir, realpath, rm } from "node:fs/promises"
import { extname, join } from "node:path"
import { copyOwnedTree } from "../../files/copyOwnedTree.ts"
import { onceReleased } from "../../files/onceReleased.ts"
import { isInside, requireAbsolute } from "../../files/paths.ts"
import { WINDOWS_RESERVED_NAME } from "../../files/sanitizeFilename.ts"
import { inTurn } from "../../lifecycle/project/inTurn.ts"
import { findOwnedFolder, removeOwnedFolder, requireOwnedFile, requireOwnedFolder } from "../ownedFolder.ts"
import { digestFolder } from "./digestFolder.ts"
import { logo, requireInput, source } from "./draftInputs.ts"
import { type PublishedWorkspace, repairReplacement, replaceTemplate, type TemplateRoots } from "./replaceTemplate.ts"

const SOURCE_DECK = "original.pptx"

/** Beginnings of names in the staging folder. */
const [COPY, DELETED] = ["migration-", "deleted-"]

const draftFolders = ["source", "templates", "images", "icons", "previews"]

export interface DraftWorkspace {
  readonly workspaceRoot: string
  readonly sourcePath: string
}

/**
 * The folders of the user's own templates. What is asked of one template happens in turn, and begins with the repair of a
 * replacement that was broken off: beside one that is under way, the repair would undo it.
 */
export class LocalUserTemplateFileStore {
  readonly #root: string
  #opening: Promise<TemplateRoots> | undefined

  constructor(templatesRoot: string) {
    this.#root = requireAbsolute("Templates root", templatesRoot)
  }

  async createDraft(draftId: string, sourcePath: string, logoPath?: string): Promise<DraftWorkspace> {
    const deck = await requireInput(source, sourcePath)
    const picture = logoPath === undefined ? undefined : await requireInput(logo, logoPath)
    return this.#newDraft(draftId, async (folder, roots) => {
      for (const [{ name }, path] of [[source, deck] as const, ...(picture ? [[logo, picture] as const] : [])]) {
        if (isInside(roots.all, path)) throw new Error(`Template ${name} is already inside template storage`)
      }
      await copyNew(deck, join(folder, "source", SOURCE_DECK))
      if (picture) await copyNew(picture, join(folder, "source", `logo${extname(picture).toLowerCase()}`))
    })
  }

  /** Begins with the deck from which a template was made. */
  createDraftFromSavedSource(draftId: string, templateId: string): Promise<DraftWorkspace> {
    return this.#withTemplate(templateId, async ({ library }) => {
      const saved = join(await requireOwnedFolder(library, templateId), "source")
      await requireOwnedFile(saved, SOURCE_DECK).catch((cause: unknown) => {
        throw new Error("Template saved source is unavailable", { cause })
      })
      return this.#newDraft(draftId, async (folder) => {
        await rm(join(folder, "source"), { recursive: true })
        await copyOwnedTree(saved, join(folder, "source"))
      })
    })
  }

  /** The draft's folder becomes the template's. If it has already, nothing changes. */
  publishDraft(draftId: string, templateId: string): Promise<PublishedWorkspace> {
    requireSafeId(draftId)
    return this.#withTemplate(templateId, async (roots) => {
      const draft = await findOwnedFolder(roots.drafts, draftId)
      if (draft !== undefined) return replaceTemplate(roots, templateId, draft)
      const workspaceRoot = await requireOwnedFolder(roots.library, templateId)
      return { workspaceRoot, contentDigest: await digestFolder(workspaceRoot) }
    })
  }

  /** A copy in which a template can be tried and changed. */
  stageTemplateMigration(templateId: string): Promise<{ readonly stagingId: string; readonly workspaceRoot: string }> {
    return this.#withTemplate(templateId, async ({ library, staging }) => {
      const template = await requireOwnedFolder(library, templateId)
      const stagingId = `${COPY}${templateId}-${randomUUID()}`
      const workspaceRoot = join(staging, stagingId)
      try {
        await copyOwnedTree(template, workspaceRoot)
      } catch (failure) {
        await removeOwnedFolder(staging, stagingId).catch(() => {})
        throw failure
      }
      return { stagingId, workspaceRoot }
    })
  }

  publishTemplateMigration(templateId: string, stagingId: string): Promise<PublishedWorkspace> {
    requireSafeId(stagingId)
    return this.#withTemplate(templateId, async (roots) => {
      if (!stagingId.startsWith(`${COPY}${templateId}-`)) throw new Error("Template migration staging ID is invalid")
      return replaceTemplate(roots, templateId, await requireOwnedFolder(roots.staging, stagingId))
    })
  }

  async discardTemplateMigration(stagingId: string): Promise<void> {
    requireSafeId(stagingId)
    await removeOwnedFolder((await this.#roots()).staging, stagingId)
  }

  async isTemplateAvailable(templateId: string): Promise<boolean> {
    return this.resolveTemplateWorkspace(templateId).then(
      () => true,
      () => false,
    )
  }

  async resolveTemplateWorkspace(templateId: string): Promise<string> {
    requireSafeId(templateId)
    const { library } = await this.#roots()
    // Only a replacement takes the folder away for a moment, and only then does anybody have to wait.
    const folder = await findOwnedFolder(library, templateId)
    return folder ?? this.#withTemplate(templateId, () => requireOwnedFolder(library, templateId))
  }

  async resolveDraftWorkspace(draftId: string): Promise<string> {
    requireSafeId(draftId)
    return requireOwnedFolder((await this.#roots()).drafts, draftId)
  }

  deleteTemplate(templateId: string): Promise<void> {
    return this.#withTemplate(templateId, async ({ library, staging }) => {
      if (!(await findOwnedFolder(library, templateId))) return
      // It goes as a whole or stays as it is: half a template would still be offered.
      const name = `${DELETED}${templateId}-${randomUUID()}`
      onceReleased(() => renameSync(join(library, templateId), join(staging, name)))
      // What is left of it goes with the next start.
      await removeOwnedFolder(staging, name).catch(() => {})
    })
  }

  async deleteDraft(draftId: string): Promise<void> {
    requireSafeId(draftId)
    await removeOwnedFolder((await this.#roots()).drafts, draftId)
  }

  /** Removes what an earlier run of the application was making when it ended. Nothing may be under way yet. */
  async removeAbandoned(draftIds: readonly string[]): Promise<void> {
    const { drafts, staging } = await this.#roots()
    const leftovers = (await foldersIn(staging)).filter((name) => name.startsWith(COPY) || name.startsWith(DELETED))
    for (const name of leftovers) await removeOwnedFolder(staging, name)
    for (const name of await foldersIn(drafts)) {
      // One that has been read had a record. If that is lost, the work in it needn't be.
      const wasRead = (await readdir(join(drafts, name))).includes("analysis")
      if (!draftIds.includes(name) && !wasRead) await removeOwnedFolder(drafts, name)
    }
  }

  async #newDraft(
    draftId: string,
    fill: (folder: string, roots: TemplateRoots) => Promise<void>,
  ): Promise<DraftWorkspace> {
    requireSafeId(draftId)
    const roots = await this.#roots()
    const workspaceRoot = join(roots.drafts, draftId)
    await mkdir(workspaceRoot)
    try {
      for (const name of draftFolders) await mkdir(join(workspaceRoot, name))
      await fill(workspaceRoot, roots)
    } catch (failure) {
      await removeOwnedFolder(roots.drafts, draftId).catch(() => {})
      throw failure
    }
    return { workspaceRoot, sourcePath: join(workspaceRoot, "source", SOURCE_DECK) }
  }

  async #withTemplate<Result>(templateId: string, work: (roots: TemplateRoots) => Promise<Result>): Promise<Result> {
    requireSafeId(templateId)
    const roots = await this.#roots()
    return inTurn(join(roots.library, templateId), async () => {
      await repairReplacement(roots, templateId)
      return work(roots)
    })
  }

  /** Pages ask for all templates every second: what is asked at once looks for the folders together. */
  #roots(): Promise<TemplateRoots> {
    this.#opening ??= this.#open().finally(() => {
      this.#opening = undefined
    })
    return this.#opening
  }

  async #open(): Promise<TemplateRoots> {
    await mkdir(this.#root, { recursive: true })
    const all = await realpath(this.#root)
    const open = async (name: string) => {
      await mkdir(join(all, name), { recursive: true })
      return requireOwnedFolder(all, name)
    }
    const [drafts, library, staging] = await Promise.all([open("drafts"), open("library"), open("staging")])
    return { all, drafts, library, staging }
  }
}

/** File managers leave files of their own wherever somebody has looked. */
const foldersIn = async (path: string): Promise<readonly string[]> =>
  (await readdir(path, { withFileTypes: true })).filter((entry) => entry.isDirectory()).map(({ name }) => name)

const requireSafeId = (id: string): void => {
  if (!/^[A-Za-z0-9][\w-]*$/.test(id) || WINDOWS_RESERVED_NAME.test(id)) {
    throw new Error("Template ID contains unsafe path characters")
  }
}

const copyNew = (from: string, to: string) => copyFile(from, to, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
