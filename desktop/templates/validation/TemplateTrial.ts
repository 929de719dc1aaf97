import { randomUUID } from "node:crypto"
import { renameSync } from "node:fs"
import { copyFile, mkdir, readdir, readFile, writeFile } from "node:fs/promises"
import { extname, join } from "node:path"
import { copyOwnedTree } from "../../files/copyOwnedTree.ts"
import { onceReleased } from "../../files/onceReleased.ts"
import { inlinePreviewAssets } from "../catalog/inlinePreviewAssets.ts"
import { findOwnedFolder, removeOwnedFolder, requireOwnedFile } from "../ownedFolder.ts"

const TRIAL = ".template-trial-"
const BACKUP = ".template-trial-backup"

/**
 * A copy of a draft, in which its pages can be mended until they pass. The draft gets them in the end, or stays as it was.
 * There is one trial of a draft at a time.
 */
export class TemplateTrial implements AsyncDisposable {
  readonly #draft: string
  readonly #name: string
  /** A workspace like the draft. */
  readonly path: string

  private constructor(draft: string, name: string) {
    this.#draft = draft
    this.#name = name
    this.path = join(draft, name)
  }

  static async open(draft: string): Promise<TemplateTrial> {
    const trial = new TemplateTrial(draft, `${TRIAL}${randomUUID()}`)
    await mkdir(trial.path)
    try {
      for (const name of ["templates", "images", "icons"]) {
        await copyOwnedTree(join(draft, name), join(trial.path, name), true)
      }
      return trial
    } catch (failure) {
      await trial[Symbol.asyncDispose]()
      throw failure
    }
  }

  /** Another workspace, whose pages hold their pictures. */
  async withEmbeddedPictures(): Promise<string> {
    const workspace = join(this.path, "preview")
    await mkdir(join(workspace, "templates"), { recursive: true })
    await mkdir(join(workspace, "exports"))
    for (const name of await readdir(join(this.path, "templates"))) {
      const [from, to] = [join(this.path, "templates", name), join(workspace, "templates", name)]
      if (extname(name).toLowerCase() !== ".svg") await copyFile(from, to)
      else await writeFile(to, await inlinePreviewAssets(this.path, await readFile(from, "utf8")))
    }
    return workspace
  }

  /** The draft takes over the deck that shows the template. */
  async keepPreview(workspace: string): Promise<void> {
    const decks = (await readdir(join(workspace, "exports"))).filter((name) => extname(name).toLowerCase() === ".pptx")
    const [deck] = decks
    if (deck === undefined || decks.length > 1) throw new Error("Template preview must produce exactly one PPTX")
    const path = await requireOwnedFile(join(workspace, "exports"), deck)
    if (!(await findOwnedFolder(this.#draft, "previews"))) await mkdir(join(this.#draft, "previews"))
    onceReleased(() => renameSync(path, join(this.#draft, "previews", "template-preview.pptx")))
  }

  /** The draft takes over the pages as they are here. */
  async keepPages(): Promise<void> {
    const [pages, backup] = [join(this.#draft, "templates"), join(this.#draft, BACKUP)]
    onceReleased(() => renameSync(pages, backup))
    onceReleased(() => renameSync(join(this.path, "templates"), pages))
    await removeOwnedFolder(this.#draft, BACKUP)
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await removeOwnedFolder(this.#draft, this.#name).catch(() => {})
  }
}

/** Puts back pages that were just being replaced when the application ended, and removes what it has left. */
export const removeAbandonedTrials = async (draft: string): Promise<void> => {
  const pages = join(draft, "templates")
  const isBroken = (await findOwnedFolder(draft, BACKUP)) && !(await findOwnedFolder(draft, "templates"))
  if (isBroken) onceReleased(() => renameSync(join(draft, BACKUP), pages))
  for (const name of await readdir(draft)) if (name.startsWith(TRIAL)) await removeOwnedFolder(draft, name)
}
