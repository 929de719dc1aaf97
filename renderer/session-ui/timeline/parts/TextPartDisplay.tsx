/*
 * Draws a text part as paced Markdown and puts a row with a copy button and the reply's details
 * under the part that is chosen for it. The shown and the copied text are the same trimmed string,
 * read from the accumulated deltas first, so a copy made during streaming holds what has arrived,
 * even if pacing still holds some of it back.
 */
import type { Message, TextPart } from "@vantelo/engine/client/operations"
import { Show } from "solid-js"
import { useI18n } from "../../kit/I18n.tsx"
import { marked } from "../../kit/flag.ts"
import { createCopyState, keepFocus } from "../cards/createCopyState.ts"
import { MessageActionButton } from "../cards/MessageActionButton.tsx"
import { writeClipboard } from "../cards/writeClipboard.ts"
import { type SessionData, useData } from "../data/Data.tsx"
import { PacedMarkdown } from "./PacedMarkdown.tsx"
import type { PartProps } from "./PartProps.ts"
import { readPartText } from "./readPartText.ts"
import { isInterrupted, replyMeta } from "./replyMeta.ts"

/**
 * A user's message or a missing one doesn't stream. An answer does until its completion time is a
 * number.
 */
export const isStreaming = (message: Message | undefined): boolean =>
  message?.role === "assistant" && typeof message.time.completed !== "number"

/**
 * Parts of mere white space are passed over, so the copy row doesn't hang on a blank text at the
 * end.
 */
const lastTextPart = (store: SessionData, messageID: string) =>
  store.part[messageID]?.findLast((part) => part.type === "text" && /\S/.test(part.text))?.id

/** A text of the user or of the model, which can be copied. */
export function TextPartDisplay(props: PartProps<TextPart>) {
  const data = useData()
  const text = () => readPartText(data.store.part_text_accum_delta, props.part)
  // Null and undefined differ here: null equals no part's ID, so no row is shown, while undefined
  // falls back to the last text of the message. A user's message ignores the caller's choice and
  // takes the fallback.
  const mayCopy = () => {
    const chosen = props.message?.role === "assistant" ? props.showAssistantCopyPartID : undefined
    return props.part.id === (chosen === undefined ? lastTextPart(data.store, props.part.messageID) : chosen)
  }
  return (
    <Show when={text()}>
      <div data-component="text-part" data-timeline-part-id={props.part.id}>
        <div data-slot="text-part-body">
          <PacedMarkdown text={text()} cacheKey={props.part.id} streaming={isStreaming(props.message)} />
        </div>
        <Show when={mayCopy()}>
          <CopyRow {...props} text={text()} />
        </Show>
      </div>
    </Show>
  )
}

function CopyRow(props: PartProps<TextPart> & { readonly text: string }) {
  const data = useData()
  const i18n = useI18n()
  const { copied, copy } = createCopyState(writeClipboard)
  const label = () => i18n.t(copied() ? "ui.message.copied" : "ui.message.copyResponse")
  const meta = () => replyMeta(props.message, data.store.provider.all, props.turnDurationMs, i18n)
  return (
    <div data-slot="text-part-copy-wrapper" data-interrupted={marked(isInterrupted(props.message))}>
      <MessageActionButton
        icon={copied() ? "check" : "copy"}
        label={label()}
        aria-label={label()}
        useV2={props.useV2Actions}
        onMouseDown={keepFocus}
        onClick={() => void copy(props.text)}
      />
      <Show when={meta()}>
        <span data-slot="text-part-meta">{meta()}</span>
      </Show>
    </div>
  )
}
