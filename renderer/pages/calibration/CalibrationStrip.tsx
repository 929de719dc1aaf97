import { createEffect, For, Show } from "solid-js"
import type { DeliveryCalibrationWorkspace } from "@vantelo/contracts/calibration"
import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { adjacentCalibrationPageId, turnsPage } from "./attachCalibrationWindowEvents.ts"
import { type CalibrationPage, pageTitle } from "./calibrationTexts.ts"

interface CalibrationStripProps {
  readonly pages: readonly CalibrationPage[]
  readonly active: string
  /** What the check has found, by the slides that it is on. */
  readonly issues: DeliveryCalibrationWorkspace["issues"]
  /** Slides that the check is going to refuse. */
  readonly refused: ReadonlySet<string>
  readonly disabled: boolean
  readonly t: VanteloTranslator
  readonly onPage: (id: string) => Promise<void>
}

const states = {
  CURRENT: "calibration.page.current",
  ISSUE: "calibration.page.issue",
  PROPOSAL: "calibration.page.proposal",
  READY: "calibration.page.ready",
} as const

/** The deck in order: where you are, and which slides want something from you. */
export function CalibrationStrip(props: CalibrationStripProps) {
  let strip!: HTMLElement
  const pageButton = (id: string) => strip.querySelector<HTMLElement>(`[data-page="${id}"]`)
  createEffect(
    () => props.active,
    (id) => {
      pageButton(id)?.scrollIntoView?.({ block: "nearest", inline: "nearest" })
    },
  )
  const stateOf = ({ id, state }: CalibrationPage) =>
    props.refused.has(id) || props.issues.some(({ pageId, severity }) => pageId === id && severity === "error")
      ? "ISSUE"
      : state
  const move = (event: KeyboardEvent, page: CalibrationPage) => {
    if (!turnsPage(event.key)) return
    event.preventDefault()
    const next = adjacentCalibrationPageId(props.pages, page.id, event.key)
    if (next === undefined) return
    void props.onPage(next)
    pageButton(next)?.focus()
  }
  return (
    <nav ref={strip} class="strip" aria-label={props.t("calibration.pages")}>
      <h2>
        {props.t("calibration.pages")} <span>{props.pages.length}</span>
      </h2>
      <ol>
        <For each={props.pages} keyed={(page) => page.id}>
          {(page) => (
            <li>
              <button
                type="button"
                class="strip__page"
                data-page={page().id}
                data-state={stateOf(page())}
                aria-current={page().id === props.active ? "page" : undefined}
                // The arrow keys lead to the others: nobody wants to pass forty slides on the way to one.
                tabindex={page().id === props.active ? 0 : -1}
                disabled={props.disabled}
                title={pageTitle(page(), props.t)}
                onClick={() => void props.onPage(page().id)}
                onKeyDown={(event) => move(event, page())}
              >
                <span class="strip__index">{page().pageIndex}</span>
                <Show when={page().previewUrl} fallback={<span class="strip__preview">{page().pageIndex}</span>}>
                  {(url) => <img class="strip__preview" src={url()} alt="" draggable="false" />}
                </Show>
                <span class="strip__title">{pageTitle(page(), props.t)}</span>
                <span class="strip__state">{props.t(states[stateOf(page())])}</span>
              </button>
            </li>
          )}
        </For>
      </ol>
    </nav>
  )
}
