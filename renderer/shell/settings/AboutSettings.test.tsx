import { expect, it } from "vitest"
import { openPage, see, t } from "../../testing/openPage.tsx"
import { AboutSettings } from "./AboutSettings.tsx"

it("tells the version, and no address that the build doesn't name", async () => {
  openPage(() => <AboutSettings version="1.2.3" t={t} openExternal={() => {}} />)
  await see("1.2.3")
  expect(document.body.textContent).not.toMatch(/@|\.example|https?:/)
})
