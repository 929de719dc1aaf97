/*
 * Draws the size of a change, either as a pair of signed numbers or as a small row of coloured
 * bars. The changes, one or a list, are summed first, and the bars take their split from
 * changeBlocks. The sums are read through functions, so the view follows its props.
 */
import { For, Show } from "solid-js"
import { changeBlocks, sumOf } from "./changeBlocks.ts"

interface DiffChangesProps {
  readonly changes: Parameters<typeof sumOf>[0]
  readonly variant?: "default" | "bars" | undefined
  readonly class?: string | undefined
}

/** How many lines were added and deleted, in numbers or as five bars. */
export function DiffChanges(props: DiffChangesProps) {
  const sum = () => sumOf(props.changes)
  const isBars = () => props.variant === "bars"
  // With nothing added or deleted the numbers disappear, but the bars stay, all five neutral.
  return (
    <Show when={isBars() || sum().additions + sum().deletions > 0}>
      <span data-component="diff-changes" data-variant={props.variant ?? "default"} class={props.class}>
        <Show
          when={isBars()}
          fallback={
            <>
              <span data-slot="diff-changes-additions">{`+${sum().additions}`}</span>
              <span data-slot="diff-changes-deletions">{`-${sum().deletions}`}</span>
            </>
          }
        >
          <Bars additions={sum().additions} deletions={sum().deletions} />
        </Show>
      </span>
    </Show>
  )
}

function Bars(props: ReturnType<typeof sumOf>) {
  const colors = () => {
    const { added, deleted, neutral } = changeBlocks(props.additions, props.deletions)
    return [
      ...Array<string>(added).fill("var(--icon-diff-add-base)"),
      ...Array<string>(deleted).fill("var(--icon-diff-delete-base)"),
      ...Array<string>(neutral).fill("var(--icon-weak-base)"),
    ]
  }
  // Five bars, 2 wide and 4 apart, start at 0, 4, 8, 12 and 16, so the last ends exactly at the
  // width of 18.
  return (
    <svg width="18" height="14" viewBox="0 0 18 14" fill="none" aria-hidden="true">
      <For each={colors()} keyed={false}>
        {(color, index) => <rect x={index * 4} width="2" height="14" rx="1" fill={color()} />}
      </For>
    </svg>
  )
}
