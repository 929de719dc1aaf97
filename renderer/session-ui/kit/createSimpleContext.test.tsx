import { createRoot, createSignal, flush, merge } from "solid-js"
import { render, screen } from "@solidjs/testing-library"
import { expect, it } from "vitest"
import { createSimpleContext } from "./createSimpleContext.tsx"

it("holds the children back while its value isn't ready, unless it has no gate", () => {
  const [ready, setReady] = createSignal(false)
  const init = (props: { readonly text: string }) => merge(props, { ready })
  const gated = createSimpleContext({ name: "Data", init })
  const open = createSimpleContext({ name: "Open", init, gate: false })
  const Reader = (props: { readonly of: typeof gated }) => <p>{props.of.use().text}</p>
  render(() => (
    <>
      <gated.provider text="outer">
        <gated.provider text="inner">
          <Reader of={gated} />
        </gated.provider>
      </gated.provider>
      <open.provider text="at once">
        <Reader of={open} />
      </open.provider>
    </>
  ))
  screen.getByText("at once")
  expect(screen.queryByText("inner")).toBeNull()
  setReady(true)
  flush()
  screen.getByText("inner")
  setReady(false)
  flush()
  expect(screen.queryByText("inner")).toBeNull()
})

it("says which provider is missing", () => {
  const { use } = createSimpleContext({ name: "Data", init: () => ({}) })
  expect(() => createRoot(use)).toThrow("Data context must be used within a context provider")
})
