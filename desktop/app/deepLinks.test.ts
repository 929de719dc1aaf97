import { expect, it } from "vitest"
import type { ApplicationEvents } from "../host/Host.ts"
import type { Emitter } from "../host/Emitter.ts"
import { application } from "../shell/application.ts"
import { testApplication } from "../shell/testing/testApplication.ts"
import { consumeInitialDeepLinks, registerDeepLinks } from "./deepLinks.ts"

it("links that came before a page could listen are handed over once, and nothing else is a link", () => {
  using _application = testApplication()
  registerDeepLinks()
  const app = application().host.app as unknown as Emitter<ApplicationEvents>
  app.emit("second-instance", ["vantelo", "--flag", "vantelo://a", "https://example.com", "vantelo:b"], "/")
  app.emit("open-url", "vantelo://c")
  expect(consumeInitialDeepLinks()).toEqual(["vantelo://a", "vantelo://c"])
  expect(consumeInitialDeepLinks()).toEqual([])
})
