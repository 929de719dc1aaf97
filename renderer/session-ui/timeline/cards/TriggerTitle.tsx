/*
 * Describes a trigger line as data and draws it: title, subtitle, arguments and an action at the
 * end. isTriggerTitle tells such data from the functions and elements that a card may be given
 * instead. While the call is pending the title shimmers and the action is held back.
 */
import { For, Show } from "solid-js"
import type { JSX } from "@solidjs/web"
import { TextShimmer } from "../../kit/TextShimmer.tsx"

/** What a tool was asked, in one line. */
export interface TriggerTitle {
  readonly title: string
  readonly titleClass?: string
  /** Its main argument, such as the name of a file. */
  readonly subtitle?: string | undefined
  readonly subtitleClass?: string
  readonly args?: readonly string[]
  readonly argsClass?: string
  /**
   * Left out until the call is no longer pending.
   */
  readonly action?: JSX.Element
}

/**
 * HTML elements have a title property of their own, so without the check for Node a ready element
 * would be taken for data.
 */
export const isTriggerTitle = (trigger: unknown): trigger is TriggerTitle =>
  typeof trigger === "object" && trigger !== null && "title" in trigger && !(trigger instanceof Node)

interface StructuredTitleProps extends TriggerTitle {
  readonly isPending: boolean
  readonly onSubtitleClick?: (() => void) | undefined
}

export function StructuredTitle(props: StructuredTitleProps) {
  // With a handler the click stops here, so the card around it doesn't toggle. Without one it goes
  // on to the trigger like a click anywhere else on the line.
  const clickSubtitle = (event: Event) => {
    if (!props.onSubtitleClick) return
    event.stopPropagation()
    props.onSubtitleClick()
  }
  return (
    <div data-slot="basic-tool-tool-info-structured">
      <div data-slot="basic-tool-tool-info-main">
        <span data-slot="basic-tool-tool-title" class={props.titleClass}>
          <TextShimmer text={props.title} active={props.isPending} />
        </span>
        <Show when={props.subtitle}>
          <span
            data-slot="basic-tool-tool-subtitle"
            class={[props.subtitleClass, { clickable: props.onSubtitleClick !== undefined }]}
            onClick={clickSubtitle}
          >
            {props.subtitle}
          </span>
        </Show>
        <For each={props.args ?? []}>
          {(text) => (
            <span data-slot="basic-tool-tool-arg" class={props.argsClass}>
              {text}
            </span>
          )}
        </For>
      </div>
      <Show when={!props.isPending && props.action}>
        <div data-slot="basic-tool-tool-action">{props.action}</div>
      </Show>
    </div>
  )
}
