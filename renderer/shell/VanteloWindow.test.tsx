import { screen } from "@solidjs/testing-library"
import { expect, it, vi } from "vitest"
import { later, openPage, see, settled } from "../testing/openPage.tsx"
import { deliverDeepLinks } from "./deepLinks.ts"
import { VanteloWindow } from "./VanteloWindow.tsx"

it("shows the splash until the window knows itself, then the interface or the way out", async () => {
  const identity = later<string>()
  openPage((api) => {
    vi.spyOn(api, "getWindowID").mockReturnValue(identity.promise)
    return <VanteloWindow />
  })
  await settled()
  expect(document.querySelector(".splash")).not.toBeNull()
  identity.answer("window")
  await see("Q3 board review")

  openPage((api) => {
    vi.spyOn(api, "getWindowID").mockRejectedValue(new Error("Window ID not found"))
    return <VanteloWindow />
  })
  await screen.findByRole("alert")
})

it("keeps links in the order in which they came, and tells each new list", async () => {
  const heard = vi.fn()
  window.addEventListener("tessaret:deep-link", (event) => heard((event as CustomEvent).detail.urls))
  let forward!: (urls: readonly string[]) => void
  deliverDeepLinks({
    consumeInitialDeepLinks: async () => [],
    onDeepLink: (listener) => {
      forward = listener
      return () => {}
    },
  })
  await settled()
  forward(["vantelo://a", "vantelo://b"])
  forward(["vantelo://c"])
  expect(window.__TESSARET__!.deepLinks).toEqual(["vantelo://a", "vantelo://b", "vantelo://c"])
  expect(heard.mock.calls).toEqual([[["vantelo://a", "vantelo://b"]], [["vantelo://c"]]])
})
