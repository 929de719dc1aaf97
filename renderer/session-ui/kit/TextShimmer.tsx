import { createEffect, createSignal, untrack } from "solid-js"
import { Dynamic, type JSX } from "@solidjs/web"
import { flag } from "./flag.ts"

interface TextShimmerProps {
  readonly text?: string | undefined
  readonly active?: boolean | undefined
  /** Its place among shimmering texts that stand together: the light passes over one after the other. */
  readonly offset?: number | undefined
  readonly as?: keyof JSX.IntrinsicElements | undefined
  readonly class?: string | undefined
}

const swap = 220

/** A text with a light that passes over it while something is at work. */
export function TextShimmer(props: TextShimmerProps) {
  const isActive = () => props.active ?? true
  // The light moves on until it has faded out.
  const [run, setRun] = createSignal(untrack(isActive))
  createEffect(isActive, (active) => {
    if (active) return void setRun(true)
    const stop = setTimeout(() => setRun(false), swap)
    return () => clearTimeout(stop)
  })
  return (
    <Dynamic
      component={props.as ?? "span"}
      data-component="text-shimmer"
      data-active={flag(isActive())}
      class={props.class}
      aria-label={props.text ?? ""}
      style={{ "--text-shimmer-swap": `${swap}ms`, "--text-shimmer-index": `${props.offset ?? 0}` }}
    >
      <span data-slot="text-shimmer-char">
        {/* Screen readers pass over the label of an element that is no control. */}
        <span data-slot="text-shimmer-char-base">{props.text ?? ""}</span>
        <span data-slot="text-shimmer-char-shimmer" data-run={flag(run())} aria-hidden="true">
          {props.text ?? ""}
        </span>
      </span>
    </Dynamic>
  )
}
