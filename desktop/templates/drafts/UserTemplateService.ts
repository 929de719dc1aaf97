import type { TemplateAssetKind } from "@vantelo/contracts/projectTemplate"
import type { SlidePicture } from "@vantelo/contracts/slidePictures"
import type { UserTemplateAsset } from "@vantelo/contracts/templateAsset"
import type { UserTemplateDraft, UserTemplateStatus } from "@vantelo/contracts/userTemplateDraft"
import { readPreview } from "../catalog/readPreview.ts"
import { readTemplateDesign } from "../catalog/TemplateDesign.ts"
import type { LocalUserTemplateFileStore } from "../library/LocalUserTemplateFileStore.ts"
import type { Listing, SqliteUserTemplateRepository } from "../library/SqliteUserTemplateRepository.ts"
import type { TemplateDraftRef, TemplateDraftRuntime } from "../TemplateDraftRuntime.ts"
import { draftPictures } from "./draftPictures.ts"
import * as drafts from "./templateDraft.ts"
import type { VanteloUserTemplateAuthoringAdapter } from "./VanteloUserTemplateAuthoringAdapter.ts"
import { notFound, taskActive, UserTemplateServiceError, wrongState } from "./UserTemplateServiceError.ts"

export interface UserTemplateServiceOptions {
  readonly repository: SqliteUserTemplateRepository
  readonly files: LocalUserTemplateFileStore
  /** Missing where there is no skill pack. */
  readonly runtime: Pick<TemplateDraftRuntime, "analyzeTemplate" | "createTemplate" | "validateTemplate"> | undefined
  readonly authoring: Pick<VanteloUserTemplateAuthoringAdapter, "author">
  /** That of the installed skill pack, which works on every draft: there is no other one, whatever a template was made with. */
  readonly runtimeVersion: string
  readonly now: () => string
}

export interface NewTemplate {
  readonly templateId: string
  readonly sourcePath: string
  readonly logoPath?: string | undefined
  readonly suggestedName?: string | undefined
  readonly brief?: string | undefined
}

/** Brings the user's own templates from a deck to the library, one step for each call. */
export class UserTemplateService {
  readonly #options: UserTemplateServiceOptions

  constructor(options: UserTemplateServiceOptions) {
    this.#options = options
  }

  async listDrafts(): Promise<Listing<UserTemplateDraft>> {
    const { items, unreadable } = await this.#options.repository.listDrafts()
    const unfinished = items.filter(({ status }) => status !== "PUBLISHED")
    return { items: unfinished.map(drafts.normalizePersistedValidationWarnings), unreadable }
  }

  /** The pages of a template in the making, for people to see. */
  async pictures(draftId: string): Promise<readonly SlidePicture[]> {
    return draftPictures(await this.#options.files.resolveDraftWorkspace(draftId))
  }

  async createDraft({ templateId, sourcePath, logoPath, ...fields }: NewTemplate): Promise<UserTemplateDraft> {
    await this.#requireNoDraft(templateId)
    await this.#options.files.createDraft(templateId, sourcePath, logoPath)
    const at = this.#options.now()
    const { suggestedName, brief } = fields
    return this.#begin(at, {
      id: templateId,
      operation: "create",
      activity: drafts.begun("ANALYZING_SOURCE", at),
      ...(suggestedName && { suggestedName }),
      ...(brief && { brief }),
    })
  }

  /** Makes a template anew from another deck. */
  async startUpdate(templateId: string, sourcePath: string): Promise<UserTemplateDraft> {
    const template = await this.#requireReplaceable(templateId)
    await this.#options.files.createDraft(templateId, sourcePath)
    return this.#saveReplacement(template, "update")
  }

  /** The same from the deck that it was made of. */
  async repair(templateId: string): Promise<UserTemplateDraft> {
    const template = await this.#requireReplaceable(templateId)
    await this.#options.files.createDraftFromSavedSource(templateId, templateId)
    return this.#saveReplacement(template, "repair")
  }

  async analyze(draftId: string, signal: AbortSignal): Promise<UserTemplateDraft> {
    const draft = await this.#requireDraft(draftId, "ANALYZING")
    const analysis = await this.#runtime.analyzeTemplate({ draft: await this.#reference(draft), signal })
    return this.#save(drafts.analyzed(draft, analysis, this.#options.now()))
  }

  async confirmBrief(draftId: string, kind: TemplateAssetKind): Promise<UserTemplateDraft> {
    const draft = await this.#requireDraft(draftId, "WAITING_BRIEF_CONFIRMATION")
    return this.#save(drafts.confirmed(draft, kind, this.#options.now()))
  }

  /** Has the agent draw the template. */
  async generate(draftId: string, signal: AbortSignal): Promise<UserTemplateDraft> {
    const draft = await this.#requireDraft(draftId, "GENERATING")
    const { kind } = drafts.requireRecommendation(draft)
    const reference = await this.#reference(draft)
    const evidence = await this.#runtime.createTemplate({ draft: reference, signal })
    await this.#options.authoring.author({
      draftId,
      draftPath: reference.projectPath,
      kind,
      evidence,
      signal,
      brief: draft.brief,
      repairFeedback: drafts.repairFeedbackOf(draft),
      onProgress: (report) => this.#report(draftId, report),
    })
    return this.#save(drafts.generated(await this.#requireDraft(draftId, "GENERATING"), this.#options.now()))
  }

  async validate(draftId: string, signal: AbortSignal): Promise<UserTemplateDraft> {
    const draft = await this.#requireDraft(draftId, "VALIDATING")
    const { kind } = drafts.requireRecommendation(draft)
    const verdict = await this.#runtime.validateTemplate({
      draft: await this.#reference(draft),
      kind,
      signal,
      preview: true,
    })
    return this.#save(drafts.validated(draft, verdict, this.#options.now()))
  }

  /** A draft that its user has paused meanwhile stays so. */
  async fail(draftId: string, failure: drafts.DraftFailure): Promise<UserTemplateDraft> {
    const draft = await this.#requireDraft(draftId)
    return drafts.isBeingMade(draft) ? this.#save(drafts.failed(draft, failure, this.#options.now())) : draft
  }

  async pause(draftId: string): Promise<UserTemplateDraft> {
    return this.#save(drafts.paused(await this.#requireDraft(draftId), this.#options.now()))
  }

  async pauseActive(): Promise<readonly UserTemplateDraft[]> {
    const { items } = await this.#options.repository.listDrafts()
    return Promise.all(items.filter(drafts.isBeingMade).map(({ id }) => this.pause(id)))
  }

  async resume(draftId: string): Promise<UserTemplateDraft> {
    const { now, runtimeVersion } = this.#options
    const draft = drafts.resumed(await this.#requireDraft(draftId), now())
    await this.#requireNoOther(draftId)
    return this.#save({ ...draft, runtimeVersion })
  }

  /** Publishing again finishes what was begun. */
  async publish(draftId: string, name: string, saveWithWarnings: boolean): Promise<UserTemplateAsset> {
    const { repository, files, now } = this.#options
    const replaced = await repository.findTemplateById(draftId)
    const draft = await repository.findDraftById(draftId)
    if (!draft && replaced) return replaced
    requireStatus(draft, "WAITING_PUBLICATION")
    const { kind } = drafts.requireRecommendation(draft)
    if (!saveWithWarnings && draft.warnings.some(({ severity }) => severity === "warning")) {
      const message = "Template warnings require explicit confirmation"
      throw new UserTemplateServiceError("TEMPLATE_WARNINGS_REQUIRE_CONFIRMATION", message)
    }
    await this.#requireUniqueName(name, draftId)
    const { workspaceRoot, contentDigest } = await files.publishDraft(draftId, draftId)
    const design = await readTemplateDesign(workspaceRoot)
    // Whatever is wrong with a picture of it, the template can be used.
    const preview = await readPreview(workspaceRoot).catch(() => undefined)
    const template: UserTemplateAsset = {
      schemaVersion: 1,
      key: `user:${draftId}`,
      id: draftId,
      name,
      kind,
      source: "user",
      status: "PUBLISHED",
      summary: replaced?.summary ?? "",
      keywords: replaced?.keywords ?? [],
      contentDigest,
      ...design,
      ...(preview && { preview }),
      runtimeVersion: draft.runtimeVersion,
      createdAt: replaced?.createdAt ?? draft.createdAt,
      updatedAt: now(),
    }
    await repository.publishDraft(draftId, template)
    return template
  }

  async editMetadata(
    templateId: string,
    { name, summary, scenarioTags }: { name: string; summary: string; scenarioTags: readonly string[] },
  ): Promise<UserTemplateAsset> {
    const template = await this.#requireTemplate(templateId)
    await this.#requireUniqueName(name, templateId)
    const edited = { ...template, name, summary, keywords: [...scenarioTags], updatedAt: this.#options.now() }
    await this.#options.repository.saveTemplate(edited)
    return edited
  }

  async deleteDraft(draftId: string): Promise<void> {
    const { repository, files } = this.#options
    await this.#requireDraft(draftId)
    await files.deleteDraft(draftId)
    // Its publication may have come as far as its folder.
    if (!(await repository.findTemplateById(draftId))) await files.deleteTemplate(draftId)
    await repository.deleteDraft(draftId)
  }

  async deleteTemplate(templateId: string): Promise<void> {
    const { repository, files } = this.#options
    await this.#requireTemplate(templateId)
    await files.deleteDraft(templateId)
    await repository.deleteDraft(templateId)
    await files.deleteTemplate(templateId)
    await repository.deleteTemplate(templateId)
  }

  /** Brings in order what an earlier run of the application has left. Nothing may be under way yet. */
  async recover(): Promise<void> {
    const { repository, files } = this.#options
    await repository.releaseUnreadableDrafts()
    await this.pauseActive()
    await files.removeAbandoned((await repository.listDrafts()).items.map(({ id }) => id))
  }

  get #runtime() {
    if (!this.#options.runtime) throw new Error("User template runtime is unavailable")
    return this.#options.runtime
  }

  async #reference({ id, runtimeVersion }: UserTemplateDraft): Promise<TemplateDraftRef> {
    const projectPath = await this.#options.files.resolveDraftWorkspace(id)
    return { id, projectPath, dazUrezidVersion: runtimeVersion }
  }

  /** The user may have paused or deleted the draft since. */
  async #report(draftId: string, report: drafts.AuthoringReport): Promise<void> {
    const draft = await this.#options.repository.findDraftById(draftId)
    if (draft?.status === "GENERATING") await this.#save(drafts.withProgress(draft, report))
  }

  async #save(draft: UserTemplateDraft): Promise<UserTemplateDraft> {
    await this.#options.repository.saveDraft(draft)
    return draft
  }

  async #begin(
    at: string,
    fields: Pick<UserTemplateDraft, "id" | "operation"> & Partial<UserTemplateDraft>,
  ): Promise<UserTemplateDraft> {
    const { runtimeVersion, files } = this.#options
    try {
      return await this.#save({
        schemaVersion: 1,
        status: "ANALYZING",
        runtimeVersion,
        warnings: [],
        createdAt: at,
        updatedAt: at,
        ...fields,
      })
    } catch (failure) {
      await files.deleteDraft(fields.id).catch(() => {})
      throw failure
    }
  }

  #saveReplacement({ id, name, kind }: UserTemplateAsset, operation: "update" | "repair"): Promise<UserTemplateDraft> {
    return this.#begin(this.#options.now(), {
      id,
      operation,
      templateId: id,
      suggestedName: name,
      recommendation: {
        kind,
        title: drafts.titles[kind],
        rationale: "Update the current template from a newly selected PPTX while preserving user metadata.",
        evidence: ["Existing published template"],
      },
    })
  }

  async #requireDraft(draftId: string, expected?: UserTemplateStatus): Promise<UserTemplateDraft> {
    const draft = await this.#options.repository.findDraftById(draftId)
    requireStatus(draft, expected)
    return draft
  }

  async #requireTemplate(templateId: string): Promise<UserTemplateAsset> {
    const template = await this.#options.repository.findTemplateById(templateId)
    if (!template) throw notFound("Template not found")
    return template
  }

  async #requireReplaceable(templateId: string): Promise<UserTemplateAsset> {
    await this.#requireNoDraft(templateId)
    return this.#requireTemplate(templateId)
  }

  async #requireNoDraft(templateId: string): Promise<void> {
    await this.#requireNoOther(templateId)
    if (await this.#options.repository.findDraftById(templateId)) throw taskActive("This template already has a draft")
  }

  async #requireNoOther(draftId: string): Promise<void> {
    const { items } = await this.#options.repository.listDrafts()
    const isTaken = items.some((draft) => draft.id !== draftId && drafts.isUnderWay(draft))
    if (isTaken) throw taskActive("Another template task is active")
  }

  async #requireUniqueName(name: string, templateId: string): Promise<void> {
    const plain = (text: string) => text.trim().toLocaleLowerCase()
    const { items } = await this.#options.repository.listTemplates()
    if (!items.some((other) => other.id !== templateId && plain(other.name) === plain(name))) return
    throw new UserTemplateServiceError("TEMPLATE_NAME_CONFLICT", "Template name already exists")
  }
}

function requireStatus(
  draft: UserTemplateDraft | undefined,
  expected?: UserTemplateStatus,
): asserts draft is UserTemplateDraft {
  if (!draft) throw notFound("Template draft not found")
  if (expected && draft.status !== expected) throw wrongState(`Template draft must be ${expected}`)
}
