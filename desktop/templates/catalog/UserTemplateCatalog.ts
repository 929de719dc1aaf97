import type { UserTemplateAsset } from "@vantelo/contracts/templateAsset"
import type { LocalUserTemplateFileStore } from "../library/LocalUserTemplateFileStore.ts"
import type { SqliteUserTemplateRepository } from "../library/SqliteUserTemplateRepository.ts"

export interface UserTemplateListing {
  readonly templates: readonly UserTemplateAsset[]
  /** Those whose files or whose record can't be read. */
  readonly unavailableCount: number
}

/** The templates that the user has made, the newest first. */
export class UserTemplateCatalog {
  readonly #repository: Pick<SqliteUserTemplateRepository, "listTemplates" | "findTemplateById">
  readonly #files: Pick<LocalUserTemplateFileStore, "isTemplateAvailable">

  constructor(
    repository: Pick<SqliteUserTemplateRepository, "listTemplates" | "findTemplateById">,
    files: Pick<LocalUserTemplateFileStore, "isTemplateAvailable">,
  ) {
    this.#repository = repository
    this.#files = files
  }

  async listUserTemplates(): Promise<UserTemplateListing> {
    const { items, unreadable } = await this.#repository.listTemplates()
    const templates = await Promise.all(items.map((template) => this.#asFound(template)))
    const missing = templates.filter(({ status }) => status === "UNAVAILABLE")
    return { templates, unavailableCount: missing.length + unreadable }
  }

  async findUserTemplate(id: string): Promise<UserTemplateAsset | undefined> {
    const template = await this.#repository.findTemplateById(id)
    return template && this.#asFound(template)
  }

  async #asFound(template: UserTemplateAsset): Promise<UserTemplateAsset> {
    return (await this.#files.isTemplateAvailable(template.id)) ? template : { ...template, status: "UNAVAILABLE" }
  }
}
