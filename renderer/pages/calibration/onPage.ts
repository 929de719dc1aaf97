import type { DeliveryCalibrationWorkspace } from "@vantelo/contracts/calibration"

/** The workspace for somebody who has turned to a page of which the application hasn't heard yet. */
export const onPage = (
  workspace: DeliveryCalibrationWorkspace,
  pageId: string | undefined,
): DeliveryCalibrationWorkspace => {
  const { editing, ...rest } = workspace
  if (pageId === undefined || rest.focus.pageId === pageId) return workspace
  return {
    ...rest,
    ...(editing?.pageId === pageId && { editing }),
    focus: { panel: "PAGE", pageId },
    pages: rest.pages.map((page) => {
      if (page.id === pageId && page.state === "READY") return { ...page, state: "CURRENT" }
      return page.id !== pageId && page.state === "CURRENT" ? { ...page, state: "READY" } : page
    }),
  }
}
