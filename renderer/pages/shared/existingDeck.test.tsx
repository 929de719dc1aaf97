import { render, screen } from "@solidjs/testing-library"
import { expect, it, vi } from "vitest"
import { ExistingPptxWorkspaceHeader } from "./ExistingPptxWorkspaceHeader.tsx"
import { PptxSourceCard } from "./PptxSourceCard.tsx"
import { WorkflowStageRail } from "./WorkflowStageRail.tsx"

it("marks what is done with a check, the rest with its number, and one stage as the current one", () => {
  const states = ["completed", "completed", "current", "upcoming", "upcoming"] as const
  render(() => <WorkflowStageRail label="Progress" stages={states.map((state) => ({ label: "Stage", state }))} />)
  const items = screen.getAllByRole("listitem")
  expect(items.map((item) => item.textContent)).toEqual(["Stage", "Stage", "3Stage", "4Stage", "5Stage"])
  expect(items.map((item) => item.getAttribute("aria-current"))).toEqual([null, null, "step", null, null])
  expect(items.map((item) => item.dataset["state"])).toEqual(states)
})

it("tells a screen reader in one sentence what stays as it is", () => {
  const texts = { eyebrow: "", title: "", description: "", mark: "A", preserveLabel: "Keeps", preserves: "every word" }
  render(() => <ExistingPptxWorkspaceHeader route="beautify" {...texts} />)
  screen.getByLabelText("Keeps every word")
})

it("shows a deck or its empty place, and what can be done about it", () => {
  const onAction = vi.fn()
  const texts = { title: "Deck", description: "", emptyLabel: "No deck yet", actionLabel: "Choose" }
  render(() => <PptxSourceCard {...texts} disabled={false} onAction={onAction} />)
  screen.getByText("No deck yet")
  screen.getByRole("button").click()
  expect(onAction).toHaveBeenCalledOnce()
})
