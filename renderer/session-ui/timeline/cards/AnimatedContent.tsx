/*
 * Animates the height of a card's content whenever `open` changes. The first state is set by the
 * style alone, and each later change runs `move`, whose returned function stops the running spring
 * before the next one starts from the height reached so far.
 */
import { createEffect, untrack } from "solid-js"
import type { JSX } from "@solidjs/web"
import { springTo } from "./springTo.ts"

const visualDuration = 0.35

interface AnimatedContentProps {
  readonly open: boolean
  readonly children: JSX.Element
}

/** The content of a card that grows out of its trigger. It stays in place while the card is closed. */
export function AnimatedContent(props: AnimatedContentProps) {
  const isOpenAtFirst = untrack(() => props.open)
  let content!: HTMLDivElement

  const move = (open: boolean) => {
    content.style.overflow = "hidden"
    const height = open ? `${content.scrollHeight}px` : "0px"
    const animation = springTo(content, { height: [`${content.offsetHeight}px`, height] }, visualDuration)
    const settle = () => {
      // A fixed height would cut off content that grows later.
      if (open) Object.assign(content.style, { overflow: "visible", height: "auto" })
    }
    // Set before stop(), so that a `finished` promise which resolves afterwards can't settle an
    // outdated move.
    let isStopped = false
    void animation.finished.then(() => isStopped || settle())
    return () => {
      isStopped = true
      animation.stop()
    }
  }
  createEffect(() => props.open, move, { defer: true })

  return (
    <div
      ref={content}
      data-slot="collapsible-content"
      data-animated=""
      inert={!props.open}
      style={isOpenAtFirst ? { height: "auto", overflow: "visible" } : { height: "0px", overflow: "hidden" }}
    >
      {props.children}
    </div>
  )
}
