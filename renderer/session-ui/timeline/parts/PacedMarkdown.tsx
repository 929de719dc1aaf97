/*
 * Draws a text as Markdown and releases it in steps while its message is being written; an empty
 * text draws nothing.
 */
import { Show } from "solid-js"
import { Markdown } from "../../markdown/Markdown.tsx"
import { createPacedValue } from "./createPacedValue.ts"

interface PacedMarkdownProps {
  readonly text: string
  readonly cacheKey: string
  /** Whether the message is still being written. */
  readonly streaming: boolean
}

export function PacedMarkdown(props: PacedMarkdownProps) {
  // Both are passed as functions, since props read here directly would keep their first values.
  const text = createPacedValue(
    () => props.text,
    () => props.streaming,
  )
  return (
    <Show when={text()}>
      <Markdown text={text()} cacheKey={props.cacheKey} streaming={props.streaming} />
    </Show>
  )
}
