import { omit, Show, untrack } from "solid-js"
import type { JSX } from "@solidjs/web"
import { Tooltip as KitTooltip, type TooltipRootProps } from "@kobalte/core/tooltip"
import { createTooltipState } from "./createTooltipState.ts"

export interface TooltipProps extends Omit<TooltipRootProps, "open" | "onOpenChange" | "closeDelay"> {
  /** What the label shows. */
  readonly value?: JSX.Element
  readonly class?: string | undefined
  readonly contentClass?: string | undefined
  readonly contentStyle?: JSX.CSSProperties | undefined
  /** Shows the children alone. */
  readonly inactive?: boolean | undefined
  /** Shows the label all the time. */
  readonly forceOpen?: boolean | undefined
}

interface TooltipLook {
  readonly trigger: string
  readonly label: string
  /** Whether the label, which stands outside the page's tree, takes over the theme around its trigger. */
  readonly themed: boolean
}

const createTooltip = (look: TooltipLook) =>
  function TooltipOfKit(props: TooltipProps) {
    return (
      <Show when={!props.inactive} fallback={props.children}>
        <ActiveTooltip {...props} look={look} />
      </Show>
    )
  }

function ActiveTooltip(props: TooltipProps & { readonly look: TooltipLook }) {
  const settings = omit(
    props,
    ...(["value", "class", "contentClass", "contentStyle", "inactive", "forceOpen", "children", "look"] as const),
  )
  const { themed } = untrack(() => props.look)
  let trigger!: HTMLDivElement
  const state = createTooltipState(() => trigger, props)
  // A label that is shown from the start is made before its trigger has surroundings.
  const takeTheme = (label: HTMLElement) =>
    queueMicrotask(() => {
      const theme = themed && trigger.closest<HTMLElement>("[data-theme]")?.dataset["theme"]
      if (theme) label.dataset["theme"] = theme
    })
  return (
    <KitTooltip
      gutter={4}
      openDelay={400}
      skipDelayDuration={300}
      {...settings}
      closeDelay={0}
      ignoreSafeArea={props.ignoreSafeArea ?? true}
      open={props.forceOpen || state.open()}
      onOpenChange={state.request}
    >
      <KitTooltip.Trigger as="div" ref={trigger} data-component={props.look.trigger} class={props.class}>
        {props.children}
      </KitTooltip.Trigger>
      <KitTooltip.Portal>
        <KitTooltip.Content
          ref={takeTheme}
          data-component={props.look.label}
          data-placement={props.placement}
          data-force-open={props.forceOpen ? "true" : undefined}
          class={props.contentClass}
          style={props.contentStyle ?? {}}
          onPointerDownOutside={state.pressOutside}
        >
          {props.value}
        </KitTooltip.Content>
      </KitTooltip.Portal>
    </KitTooltip>
  )
}

/** A short name beside what it is put around, mostly a button that shows an icon only. */
export const Tooltip = createTooltip({ trigger: "tooltip-trigger", label: "tooltip", themed: false })

/** The same for the newer session views. */
export const TooltipV2 = createTooltip({ trigger: "tooltip-v2-trigger", label: "tooltip-v2", themed: true })
