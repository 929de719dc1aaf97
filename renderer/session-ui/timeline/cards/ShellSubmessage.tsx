/*
 * Shows a short text that can slide open and fade in when it is first drawn. The outer box grows
 * in width while the inner value loses its blur, so both start from styles that hide them. Without
 * `animate` neither style is set and nothing moves.
 */
import { onSettled, untrack } from "solid-js"
import { animate } from "motion/mini"
import { springTo } from "./springTo.ts"

interface ShellSubmessageProps {
  readonly text: string
  /** Lets the command appear. */
  readonly animate?: boolean | undefined
}

/** The command beside the title of a closed card. */
export function ShellSubmessage(props: ShellSubmessageProps) {
  let box!: HTMLSpanElement
  let value!: HTMLSpanElement
  // Read once, as the starting styles and the animation must agree.
  const isAnimated = untrack(() => props.animate)
  const appear = () => {
    // Afterwards the width is freed, so that a text which changes later still fits.
    void springTo(box, { width: ["0px", `${value.scrollWidth}px`] }, 0.25).finished.then(
      () => (box.style.width = "auto"),
    )
    animate(value, { opacity: 1, filter: "blur(0px)" }, { duration: 0.32, ease: [0.16, 1, 0.3, 1] })
  }
  onSettled(() => {
    if (!isAnimated) return
    // Cancelled if the element goes away before the frame comes.
    const frame = requestAnimationFrame(appear)
    return () => cancelAnimationFrame(frame)
  })
  return (
    <span data-component="shell-submessage" dir="ltr">
      <span ref={box} data-slot="shell-submessage-width" style={isAnimated ? { width: "0px" } : {}}>
        <span data-slot="basic-tool-tool-subtitle">
          <span
            ref={value}
            data-slot="shell-submessage-value"
            style={isAnimated ? { opacity: "0", filter: "blur(2px)" } : {}}
          >
            {props.text}
          </span>
        </span>
      </span>
    </span>
  )
}
