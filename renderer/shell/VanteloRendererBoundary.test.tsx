import { createEffect, createSignal, flush } from "solid-js"
import { render, screen } from "@solidjs/testing-library"
import { expect, it, vi } from "vitest"
import { VanteloRendererBoundary } from "./VanteloRendererBoundary.tsx"

it("replaces an interface that fails while it works", () => {
  const [broken, setBroken] = createSignal(false)
  const Interface = () => {
    createEffect(broken, (now) => {
      if (now) throw new Error("out of order")
    })
    return <p>All projects</p>
  }
  render(() => (
    <VanteloRendererBoundary>
      <Interface />
    </VanteloRendererBoundary>
  ))
  expect(screen.queryByRole("alert")).toBeNull()
  const log = vi.spyOn(console, "error").mockImplementation(() => {})
  setBroken(true)
  flush()
  log.mockRestore()
  expect(screen.getByRole("alert").textContent).toContain("The interface cannot continue")
  expect(screen.queryByText("All projects")).toBeNull()
})
