import type { Page } from "playwright-core"

/** The dialog closes under the click, and perhaps the application too, before Playwright hears that it was pressed. */
export const pressButton = (dialog: Page, name: string): Promise<void> =>
  dialog.getByRole("button", { name }).click().catch(allowEnd)

const allowEnd = (error: Error) => {
  if (!error.message.includes("has been closed")) throw error
}
