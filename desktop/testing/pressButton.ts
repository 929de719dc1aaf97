import type { Page } from "playwright-core"

/**
 * The dialog closes under the click, and perhaps the application too, before Playwright hears that it was pressed. It may
 * complain of that in any words, as long as the dialog goes.
 */
export const pressButton = async (dialog: Page, name: string): Promise<void> => {
  const closed = dialog.waitForEvent("close")
  closed.catch(() => undefined)
  try {
    await dialog.getByRole("button", { name }).click()
  } catch (error) {
    if (!String(error).includes("has been closed")) await closed
  }
}
