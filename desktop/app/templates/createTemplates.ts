/*
 * Builds the template side of the application from one database, a folder under `userData` and an
 * optional presentation runtime. The user catalog, the authoring service and the compatibility
 * check share one repository and one file store, so they work on the same records and files. Parts
 * that need the runtime stay undefined without it, while the user's own templates can still be
 * listed. The caller gets the service for pages, a lookup for projects and three functions for the
 * life of the application: `recover` comes before any work with templates, `startUpgrade` and
 * `pause` follow when the caller wants them.
 */
import { randomUUID } from "node:crypto"
import { join } from "node:path"
import type { ProductDatabase } from "../../storage/ProductDatabase.ts"
import { SystemTemplateCatalog } from "../../templates/catalog/SystemTemplateCatalog.ts"
import { UserTemplateCatalog } from "../../templates/catalog/UserTemplateCatalog.ts"
import { TemplateCompatibilityService } from "../../templates/drafts/TemplateCompatibilityService.ts"
import { UserTemplateService } from "../../templates/drafts/UserTemplateService.ts"
import { VanteloTemplateUpgradeCoordinator } from "../../templates/drafts/VanteloTemplateUpgradeCoordinator.ts"
import { VanteloUserTemplateAuthoringAdapter } from "../../templates/drafts/VanteloUserTemplateAuthoringAdapter.ts"
import { LocalUserTemplateFileStore } from "../../templates/library/LocalUserTemplateFileStore.ts"
import { SqliteUserTemplateRepository } from "../../templates/library/SqliteUserTemplateRepository.ts"
import {
  createTemplateDraftRuntime,
  defaultDazUrezidVersion,
  resolveDazUrezidSkillRoot,
} from "../createDazUrezidAdapter.ts"
import type { TemplateLookup } from "../projects/resolveTemplate.ts"
import type { Surroundings } from "../Surroundings.ts"
import { VanteloDesktopUserTemplateService } from "./VanteloDesktopUserTemplateService.ts"

export interface TemplatesOptions extends Pick<Surroundings, "userData" | "runtime" | "sessions" | "work"> {
  readonly report: (event: object) => void
}

/** Joins all that lists, makes and keeps templates. */
export const createTemplates = (database: ProductDatabase, options: TemplatesOptions) => {
  const { userData, runtime: presentation, sessions, work, report } = options
  const now = () => new Date().toISOString()
  // One value for the system catalog, the authoring, the compatibility check and the service, so
  // that they don't judge by different versions.
  const runtimeVersion = presentation?.dazUrezidVersion ?? defaultDazUrezidVersion()
  // Undefined without a presentation, and then there is no system catalog either.
  const skillRoot = presentation && resolveDazUrezidSkillRoot(presentation)
  const runtime = createTemplateDraftRuntime(presentation)

  const repository = new SqliteUserTemplateRepository(database)
  const files = new LocalUserTemplateFileStore(join(userData, "templates"))
  const systemCatalog = skillRoot === undefined ? undefined : new SystemTemplateCatalog({ skillRoot, runtimeVersion })
  const userCatalog = new UserTemplateCatalog(repository, files)
  const authoring = new VanteloUserTemplateAuthoringAdapter(sessions, work)
  const templates = new UserTemplateService({ repository, files, runtime, authoring, runtimeVersion, now })

  // Without a runtime there is no check and so no coordinator below: `startUpgrade` then answers
  // false, and `pause` has no upgrade to close.
  const compatibility =
    runtime &&
    new TemplateCompatibilityService({
      repository,
      files,
      runtime,
      runtimeVersion,
      now,
      // Names the one template that failed; a failure of the run as a whole is reported under
      // another type below.
      onError: (templateId, error) => report({ type: "template.compatibility.item-failed", templateId, error }),
    })
  const upgrades =
    compatibility &&
    new VanteloTemplateUpgradeCoordinator({
      reconcile: (signal) => compatibility.reconcile(signal),
      onError: (error) => report({ type: "template.compatibility.run-failed", error }),
    })

  const service = new VanteloDesktopUserTemplateService({
    systemCatalog,
    userCatalog,
    templates,
    runtimeVersion,
    canMakeTemplates: runtime !== undefined,
    id: randomUUID,
    onError: (operation, error) => report({ type: "template.operation.failed", operation, error }),
  })

  return {
    service,
    lookup: createLookup(systemCatalog, userCatalog, files),
    /** Before anybody works with templates. */
    recover: () => templates.recover(),
    startUpgrade: () => upgrades?.start() ?? false,
    /** Stops what is under way, so that it can go on later. */
    async pause(): Promise<void> {
      // The upgrade is closed before the service pauses its own work, and both are awaited.
      await upgrades?.close()
      await service.pauseActive()
    },
  }
}

/** Where new projects get their templates from. */
const createLookup = (
  systemCatalog: SystemTemplateCatalog | undefined,
  userCatalog: UserTemplateCatalog,
  files: LocalUserTemplateFileStore,
): TemplateLookup => ({
  async findTemplate(key) {
    // The user's templates are listed anew for each search and come first: a key found in both
    // catalogs gives the user's template.
    const { templates } = await userCatalog.listUserTemplates()
    return templates.find((template) => template.key === key) ?? systemCatalog?.findSystemTemplate(key)
  },
  async resolveTemplateWorkspace(binding) {
    if (binding.source === "system") {
      if (!systemCatalog) throw new Error("System template runtime is unavailable")
      return { workspaceRoot: await systemCatalog.resolveSystemTemplateWorkspace(binding) }
    }
    const template = await userCatalog.findUserTemplate(binding.id)
    // Both key and digest must match. If the project was bound to digest A and the catalog now
    // holds B, this throws instead of handing out other content. A template that isn't found fails
    // at the key, which reads as undefined, so the digest can be read without another check.
    if (template?.key !== binding.key || template.contentDigest !== binding.contentDigest) {
      throw new Error("User Template content is unavailable")
    }
    const { contentDigest } = template
    return { workspaceRoot: await files.resolveTemplateWorkspace(binding.id), contentDigest }
  },
})
