import { expect, it } from "vitest"
import { Emitter } from "../Emitter.ts"
import type { WindowEvents } from "../port/HostWindow.ts"
import { DevToolsSession } from "./DevTools.ts"
import { ParcelOffice } from "./ParcelOffice.ts"
import { WindowPage } from "./WindowPage.ts"

it("isn't waited for when its process dies while it is prepared", async () => {
  const session = new DevToolsSession("session", () => new Promise(() => {}))
  const parcels = new ParcelOffice()
  const page = new WindowPage(session, "frame", parcels, new Emitter<WindowEvents>(), () => {})
  await page.prepare("")
  session.deliver("Inspector.targetCrashed", {})
  await expect(page.prepared).rejects.toThrow("The process of the page has ended")
  parcels.close()
})
