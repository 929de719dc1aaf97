import { Show } from "solid-js"
import { Dynamic } from "@solidjs/web"
import { Button } from "./Button.tsx"
import { Icon, type IconName } from "./Icon.tsx"

interface EmptyStateProps {
  readonly icon: IconName
  readonly eyebrow?: string | undefined
  readonly title: string
  readonly description: string
  readonly note?: string | undefined
  readonly action?: string | undefined
  readonly onAction?: (() => void) | undefined
  readonly error?: boolean | undefined
  /** The first thing that somebody sees: the message stands on a whole slide. */
  readonly opening?: boolean | undefined
  /** Whether it is the whole page, which then has no other heading. */
  readonly alone?: boolean | undefined
}

/** An empty slide that says why nothing is here, and the way on. */
export function EmptyState(props: EmptyStateProps) {
  return (
    <section
      class={["empty", { "empty--opening": props.opening }]}
      role={props.error ? "alert" : undefined}
      data-tone={props.error ? "danger" : undefined}
    >
      <span class="empty__slide">
        <Icon name={props.icon} />
      </span>
      <Show when={props.eyebrow}>
        <p class="empty__eyebrow">{props.eyebrow}</p>
      </Show>
      <Dynamic component={props.alone ? "h1" : "h2"} class="empty__title">
        {props.title}
      </Dynamic>
      <p>{props.description}</p>
      <Show when={props.note}>
        <p>{props.note}</p>
      </Show>
      <Show when={props.action}>
        <Button onClick={() => props.onAction?.()}>{props.action}</Button>
      </Show>
    </section>
  )
}
