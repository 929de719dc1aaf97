import { createEffect, For, Show } from "solid-js"
import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { adjacentCalibrationPageId } from "./attachCalibrationWindowEvents.ts"
import { type CalibrationPage, pageTitle } from "./calibrationTexts.ts"

interface CalibrationStripProps {
  readonly pages: readonly CalibrationPage[]
  readonly active: string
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
  const move = async (event: KeyboardEvent, page: CalibrationPage) => {
    if (event.key !== "ArrowUp" && event.key !== "ArrowDown") return
    event.preventDefault()
    const next = adjacentCalibrationPageId(props.pages, page.id, event.key)
    if (next === undefined) return
    await props.onPage(next)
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
                data-state={page().state}
                aria-current={page().id === props.active ? "page" : undefined}
                disabled={props.disabled}
                title={pageTitle(page(), props.t)}
                onClick={() => void props.onPage(page().id)}
                onKeyDown={(event) => void move(event, page())}
              >
                <span class="strip__index">{page().pageIndex}</span>
                <Show when={page().previewUrl} fallback={<span class="strip__preview">{page().pageIndex}</span>}>
                  {(url) => <img class="strip__preview" src={url()} alt="" draggable="false" />}
                </Show>
                <span class="strip__title">{pageTitle(page(), props.t)}</span>
                <span class="strip__state">{props.t(states[page().state])}</span>
              </button>
            </li>
          )}
        </For>
      </ol>
    </nav>
  )
}
