import { expect, it } from "vitest"
import { useOwnBody } from "../../testing/useOwnBody.ts"
import { keepFocus } from "./keepFocus.ts"

useOwnBody()

const settle = () => new Promise((next) => setTimeout(next))

const open = () => {
  document.body.innerHTML = `<main><section><button>Go</button><button>Stay</button></section></main>`
  const stop = keepFocus(document.querySelector("main")!)
  const [go, stay] = document.querySelectorAll("button")
  go!.focus()
  return { go: go!, stay: stay!, stop }
}

it("goes to the section of a button that is removed, which the browser tells while it is still there", async () => {
  const { go, stop } = open()
  go.dispatchEvent(new FocusEvent("focusout", { bubbles: true }))
  go.remove()
  await settle()
  expect(document.activeElement?.tagName).toBe("SECTION")
  stop()
})

it("lets go of a button that people have left", async () => {
  const { go, stay, stop } = open()
  stay.focus()
  stay.blur()
  await settle()
  go.remove()
  await settle()
  expect(document.activeElement).toBe(document.body)
  stop()
})
