import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { TemplateAssetKind } from "@vantelo/contracts/projectTemplate"
import type { ProductDatabase } from "../../storage/ProductDatabase.ts"
import { UserTemplateCatalog } from "../../templates/catalog/UserTemplateCatalog.ts"
import { LocalUserTemplateFileStore } from "../../templates/library/LocalUserTemplateFileStore.ts"
import { SqliteUserTemplateRepository } from "../../templates/library/SqliteUserTemplateRepository.ts"

/** A template of the user's own, as the question for the strategy offers it. */
export interface UserTemplateCandidate {
  readonly kind: TemplateAssetKind
  readonly label: string
  readonly workspaceRoot: string
}

/** The user's templates that a project can follow, the newest first. */
export class StandardUserTemplateCandidateCatalog {
  readonly #catalog: Pick<UserTemplateCatalog, "listUserTemplates">
  readonly #files: Pick<LocalUserTemplateFileStore, "resolveTemplateWorkspace">

  constructor(
    catalog: Pick<UserTemplateCatalog, "listUserTemplates">,
    files: Pick<LocalUserTemplateFileStore, "resolveTemplateWorkspace">,
  ) {
    this.#catalog = catalog
    this.#files = files
  }

  async list({ dazUrezidVersion }: Pick<ProjectSnapshot, "dazUrezidVersion">): Promise<UserTemplateCandidate[]> {
    const { templates } = await this.#catalog.listUserTemplates()
    const usable = templates.filter(
      ({ status, runtimeVersion }) => status === "PUBLISHED" && runtimeVersion === dazUrezidVersion,
    )
    return Promise.all(
      usable.map(async ({ id, kind, name: label }) => {
        const workspaceRoot = await this.#files.resolveTemplateWorkspace(id)
        return { kind, label, workspaceRoot }
      }),
    )
  }
}

/** The application shows them, and the agent's tools offer them, each in a process of its own. */
export const createTemplateCandidates = (database: ProductDatabase, templatesRoot: string) => {
  const files = new LocalUserTemplateFileStore(templatesRoot)
  return new StandardUserTemplateCandidateCatalog(
    new UserTemplateCatalog(new SqliteUserTemplateRepository(database), files),
    files,
  )
}
