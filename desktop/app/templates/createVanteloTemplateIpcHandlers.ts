/*
 * Connects the template channels with the template service: each handler takes the fields of a
 * request, calls one method and wraps the result as the channel's answer. `answering` gets the
 * channel, an operation name and `failureCode`, which turns what was thrown into a code for the
 * page. Files picked by the user arrive as tokens and not as paths. Handlers that take such files
 * exchange the tokens for paths inside `withPicked`, which releases them at the end.
 */
import { VANTELO_TEMPLATE_IPC as channels } from "@vantelo/contracts/templateChannels"
import { isDiskFull } from "../../files/isDiskFull.ts"
import { UserTemplateServiceError } from "../../templates/drafts/UserTemplateServiceError.ts"
import { type Answers, answering, type ReportFailure } from "../channels/answering.ts"
import type { PickedFileAuthorizations } from "../pickedFiles/createPickedFileAuthorizations.ts"
import {
  type VanteloDesktopUserTemplateService,
  VanteloTemplateRuntimeUnavailableError,
} from "./VanteloDesktopUserTemplateService.ts"

/**
 * Gives undefined for failures it has no code for. Two states of the service become one for the
 * page: TEMPLATE_INVALID_STATE comes out as TEMPLATE_VALIDATION_BLOCKED, while TEMPLATE_NOT_FOUND
 * passes unchanged.
 */
const failureCode = (failure: unknown): string | undefined => {
  if (failure instanceof VanteloTemplateRuntimeUnavailableError) return "TEMPLATE_RUNTIME_UNAVAILABLE"
  // Failures from outside the service have no code of their own here; just a full disk is told
  // apart.
  if (!(failure instanceof UserTemplateServiceError)) return isDiskFull(failure) ? "DISK_FULL" : undefined
  const isBlocked =
    failure.code === "TEMPLATE_INVALID_STATE" || failure.code === "TEMPLATE_WARNINGS_REQUIRE_CONFIRMATION"
  return isBlocked ? "TEMPLATE_VALIDATION_BLOCKED" : failure.code
}

type Picks = Pick<PickedFileAuthorizations, "takePath" | "release">

export const createVanteloTemplateIpcHandlers = (
  service: VanteloDesktopUserTemplateService,
  picks: Picks,
  report: ReportFailure,
): Answers<typeof channels> => {
  const answer = answering(report, failureCode)

  /** A token serves one request, whatever becomes of it. */
  const withPicked = async <Result>(sender: number, tokens: readonly string[], act: () => Promise<Result>) => {
    try {
      // The `await` matters: with a plain `return`, the tokens would be released while `act` is
      // still at work.
      return await act()
    } finally {
      // The set keeps a token from being released twice: without a logo, `createDraft` passes the
      // deck's token two times.
      for (const token of new Set(tokens)) picks.release(sender, token)
    }
  }

  return {
    list: answer(channels.list, "template.list", () => service.list()),
    detail: answer(channels.detail, "template.detail", async ({ templateId }) => {
      const template = await service.detail(templateId)
      // Thrown as a service error so that `failureCode` hands its code on to the page.
      if (!template) throw new UserTemplateServiceError("TEMPLATE_NOT_FOUND", "Template not found")
      return { template }
    }),
    pictures: answer(channels.pictures, "template.pictures", async ({ draftId }) => ({
      pages: [...(await service.pictures(draftId))],
    })),
    createDraft: answer(
      channels.createDraft,
      "template.createDraft",
      ({ pickedFileToken, sourceName, logo, brief }, { id }) =>
        withPicked(id, [pickedFileToken, logo?.pickedFileToken ?? pickedFileToken], async () => {
          // Taken inside `act`, so that both tokens are released even if taking the logo fails
          // after the deck was taken.
          const sourcePath = picks.takePath(id, pickedFileToken, sourceName)
          const logoPath = logo && picks.takePath(id, logo.pickedFileToken, logo.sourceName)
          return { draft: await service.createDraft({ sourcePath, sourceName, logoPath, brief }) }
        }),
    ),
    confirmBrief: answer(channels.confirmBrief, "template.confirmBrief", async ({ draftId, kind }) => ({
      draft: await service.confirmBrief(draftId, kind),
    })),
    pause: answer(channels.pause, "template.pause", async ({ draftId }) => ({ draft: await service.pause(draftId) })),
    resume: answer(channels.resume, "template.resume", async ({ draftId }) => ({
      draft: await service.resume(draftId),
    })),
    publish: answer(channels.publish, "template.publish", async ({ draftId, name, saveWithWarnings }) => ({
      template: await service.publish(draftId, name, saveWithWarnings),
    })),
    edit: answer(channels.edit, "template.edit", async ({ templateId, name, summary, scenarioTags }) => ({
      template: await service.edit(templateId, { name, summary, scenarioTags }),
    })),
    update: answer(channels.update, "template.update", ({ templateId, pickedFileToken, sourceName }, { id }) =>
      withPicked(id, [pickedFileToken], async () => ({
        draft: await service.update(templateId, picks.takePath(id, pickedFileToken, sourceName)),
      })),
    ),
    repair: answer(channels.repair, "template.repair", async ({ templateId }) => ({
      draft: await service.repair(templateId),
    })),
    deleteDraft: answer(channels.deleteDraft, "template.deleteDraft", async ({ draftId }) => {
      // Awaited first, so the page hears of a deleted id only after the service has finished
      // without a failure.
      await service.deleteDraft(draftId)
      return { deletedId: draftId }
    }),
    deleteTemplate: answer(channels.deleteTemplate, "template.delete", async ({ templateId }) => {
      await service.deleteTemplate(templateId)
      return { deletedId: templateId }
    }),
  }
}
