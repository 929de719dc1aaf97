/*
 * Draws an icon button with a tooltip in one of two sets of controls, chosen by `useV2`. Both get
 * the same `action` object, so state and handlers are the same in either look.
 */
import { Show } from "solid-js"
import type { IconName } from "../../kit/Icon.tsx"
import { IconButton } from "../../kit/IconButton.tsx"
import { Tooltip, TooltipV2 } from "../../kit/Tooltip.tsx"
import { Icon as IconV2, type IconName as IconNameV2 } from "../../kit/v2/Icon.tsx"
import { IconButtonV2 } from "../../kit/v2/IconButtonV2.tsx"

interface MessageActionButtonProps {
  /**
   * A name must exist in both icon sets, as either may be drawn. The exception is "copy", which
   * newerIcon translates.
   */
  readonly icon: IconName & (IconNameV2 | "copy")
  readonly label: string
  /** Draws the newer controls. */
  readonly useV2?: boolean | undefined
  readonly disabled?: boolean | undefined
  readonly onMouseDown?: ((event: MouseEvent) => void) | undefined
  readonly onClick?: ((event: MouseEvent) => void) | undefined
  /**
   * Handed on as it is. `label` goes to the tooltip and does not fill in for it.
   */
  readonly "aria-label"?: string | undefined
}

/** Does something with a part of a message, such as copying it. */
export function MessageActionButton(props: MessageActionButtonProps) {
  // Built once, so plain values would stay as they were at first. The getters read the props when
  // they are asked, and the handlers look up the current callback at each event.
  const action = {
    get disabled() {
      return props.disabled
    },
    get "aria-label"() {
      return props["aria-label"]
    },
    onMouseDown: (event: MouseEvent) => props.onMouseDown?.(event),
    onClick: (event: MouseEvent) => props.onClick?.(event),
  }
  const newerIcon = () => (props.icon === "copy" ? "outline-copy" : props.icon)
  return (
    <Show
      when={props.useV2}
      fallback={
        <Tooltip value={props.label} placement="top" gutter={4}>
          <IconButton {...action} icon={props.icon} size="normal" variant="ghost" />
        </Tooltip>
      }
    >
      <TooltipV2 value={props.label} placement="top" gutter={4}>
        <IconButtonV2
          {...action}
          size="normal"
          variant="ghost-muted"
          icon={<IconV2 name={newerIcon()} size="small" />}
        />
      </TooltipV2>
    </Show>
  )
}
