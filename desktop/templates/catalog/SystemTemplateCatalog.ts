import { readFile, realpath } from "node:fs/promises"
import { join } from "node:path"
import {
  type ProjectTemplateBinding,
  projectTemplateBindingSchema,
  type TemplateAssetKind,
} from "@vantelo/contracts/projectTemplate"
import {
  type SystemTemplateAsset,
  systemTemplateAssetSchema,
  type TemplateCatalogSnapshot,
  templateCatalogSnapshotSchema,
} from "@vantelo/contracts/templateAsset"
import { isRecord } from "../../files/isRecord.ts"
import { requireAbsolute } from "../../files/paths.ts"
import { requireOwnedFolder } from "../ownedFolder.ts"
import { frontMatterOf, headingOf } from "./TemplateDesign.ts"
import { readPreview } from "./readPreview.ts"

/** The folder of each kind, in the order in which people look for a template. */
const LIBRARIES = {
  deck: "decks",
  layout: "layouts",
  style: "styles",
  brand: "brands",
} as const satisfies Readonly<Record<TemplateAssetKind, string>>

const INDEX = "index.json"

export interface SystemTemplateCatalogOptions {
  readonly skillRoot: string
  readonly runtimeVersion: string
}

interface Library {
  readonly templates: readonly SystemTemplateAsset[]
  readonly unavailable: number
}

/** The templates that come with the skill pack. They are read once: the pack stays as it is while the application runs. */
export class SystemTemplateCatalog {
  readonly #options: SystemTemplateCatalogOptions
  #snapshot: Promise<TemplateCatalogSnapshot> | undefined

  constructor(options: SystemTemplateCatalogOptions) {
    this.#options = options
  }

  listSystemTemplates(): Promise<TemplateCatalogSnapshot> {
    this.#snapshot ??= this.#read().catch((failure: unknown) => {
      this.#snapshot = undefined
      throw failure
    })
    return this.#snapshot
  }

  async findSystemTemplate(key: string): Promise<SystemTemplateAsset | undefined> {
    const { templates } = await this.listSystemTemplates()
    return templates.find((template) => template.source === "system" && template.key === key) as
      | SystemTemplateAsset
      | undefined
  }

  /** The folder of a project's template, if the pack still has it as the project knows it. */
  async resolveSystemTemplateWorkspace(input: ProjectTemplateBinding): Promise<string> {
    const { key, id, kind, runtimeVersion } = projectTemplateBindingSchema.parse(input)
    if (runtimeVersion !== this.#options.runtimeVersion) throw new Error("Template runtime version is unavailable")
    const template = await this.findSystemTemplate(key)
    if (template?.kind !== kind || template.id !== id) {
      throw new Error("Project template is unavailable in the pinned runtime")
    }
    return requireOwnedFolder(await requireOwnedFolder(await this.#root(), LIBRARIES[kind]), id)
  }

  async #root(): Promise<string> {
    const pack = await realpath(requireAbsolute("Template catalog root", this.#options.skillRoot))
    return requireOwnedFolder(pack, "templates")
  }

  async #read(): Promise<TemplateCatalogSnapshot> {
    const root = await this.#root()
    const { runtimeVersion } = this.#options
    const kinds = Object.keys(LIBRARIES) as TemplateAssetKind[]
    // A library that can't be read hides no other one.
    const damaged: Library = { templates: [], unavailable: 1 }
    const libraries = await Promise.all(
      kinds.map((kind) => readLibrary(root, kind, runtimeVersion).catch(() => damaged)),
    )
    return templateCatalogSnapshotSchema.parse({
      schemaVersion: 1,
      runtimeVersion,
      templates: libraries.flatMap(({ templates }) => templates),
      unavailableCount: libraries.reduce((sum, { unavailable }) => sum + unavailable, 0),
    })
  }
}

const readLibrary = async (root: string, kind: TemplateAssetKind, runtimeVersion: string): Promise<Library> => {
  const folder = await requireOwnedFolder(root, LIBRARIES[kind])
  const index = requireRecord(JSON.parse(await readFile(join(folder, INDEX), "utf8")))
  const entries = Object.entries(index)
  const found = await Promise.all(
    entries.map(([id, about]) => readTemplate(folder, { kind, id, about, runtimeVersion }).catch(() => undefined)),
  )
  const templates = found.filter((template) => template !== undefined)
  return {
    templates: templates.toSorted((one, other) => one.name.localeCompare(other.name)),
    unavailable: entries.length - templates.length,
  }
}

interface Entry {
  readonly kind: TemplateAssetKind
  readonly id: string
  readonly about: unknown
  readonly runtimeVersion: string
}

const readTemplate = async (library: string, { kind, id, about, runtimeVersion }: Entry) => {
  if (!/^[\w-]+$/.test(id)) throw new Error("Template ID must be a safe directory name")
  const { summary, canvas_format, page_count, primary_color, keywords, page_types } = requireRecord(about)
  const workspace = await requireOwnedFolder(library, id)
  const spec = await readFile(join(workspace, "templates", "design_spec.md"), "utf8")
  if (!new RegExp(`^kind:[ \\t]*${kind}[ \\t]*\\r?$`, "m").test(frontMatterOf(spec))) {
    throw new Error("Template kind does not match its library")
  }
  return systemTemplateAssetSchema.parse({
    schemaVersion: 1,
    key: `library:${kind}:${id}`,
    id,
    name: headingOf(spec) ?? id,
    kind,
    source: "system",
    summary: summary ?? "",
    runtimeVersion,
    canvasFormat: canvas_format,
    pageCount: page_count,
    primaryColor: primary_color,
    keywords,
    pageTypes: page_types,
    preview: await readPreview(workspace),
  })
}

const requireRecord = (value: unknown): Readonly<Record<string, unknown>> => {
  if (isRecord(value)) return value
  throw new Error("Template metadata must be an object")
}
