/*
 * Draws the model's reasoning as paced Markdown. The text is read anew from the accumulated
 * deltas, or from the part itself where there are none, and a part that is blank after trimming
 * leaves no element behind. The part's ID serves as the cache key, so it stays the same while the
 * text grows.
 */
import type { ReasoningPart } from "@vantelo/engine/client/operations"
import { Show } from "solid-js"
import { useData } from "../data/Data.tsx"
import { PacedMarkdown } from "./PacedMarkdown.tsx"
import type { PartProps } from "./PartProps.ts"
import { readPartText } from "./readPartText.ts"
import { isStreaming } from "./TextPartDisplay.tsx"

/** What the model thinks before it answers. */
export function ReasoningPartDisplay(props: PartProps<ReasoningPart>) {
  const data = useData()
  const text = () => readPartText(data.store.part_text_accum_delta, props.part)
  return (
    <Show when={text()}>
      <div data-component="reasoning-part" data-timeline-part-id={props.part.id}>
        <PacedMarkdown text={text()} cacheKey={props.part.id} streaming={isStreaming(props.message)} />
      </div>
    </Show>
  )
}
