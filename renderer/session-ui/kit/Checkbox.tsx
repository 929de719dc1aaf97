import { omit, Show } from "solid-js"
import type { JSX } from "@solidjs/web"
import * as Kit from "@kobalte/core/checkbox"
import { Icon } from "./Icon.tsx"

interface CheckboxProps extends Kit.CheckboxRootProps {
  readonly children?: JSX.Element
  /** Only screen readers get the label. */
  readonly hideLabel?: boolean | undefined
  readonly description?: JSX.Element
  readonly icon?: JSX.Element
}

export function Checkbox(props: CheckboxProps) {
  const rest = omit(props, "children", "hideLabel", "description", "icon")
  return (
    <Kit.Root {...rest} data-component="checkbox">
      <Kit.Input data-slot="checkbox-checkbox-input" />
      <Kit.Control data-slot="checkbox-checkbox-control">
        <Kit.Indicator data-slot="checkbox-checkbox-indicator">
          {props.icon ?? <Icon name="check-small" size="small" />}
        </Kit.Indicator>
      </Kit.Control>
      <div>
        <Show when={props.children}>
          {(label) => (
            <Kit.Label data-slot="checkbox-checkbox-label" class={{ "sr-only": props.hideLabel }}>
              {label()}
            </Kit.Label>
          )}
        </Show>
        <Show when={props.description}>
          {(description) => (
            <Kit.Description data-slot="checkbox-checkbox-description">{description()}</Kit.Description>
          )}
        </Show>
        <Kit.ErrorMessage data-slot="checkbox-checkbox-error" />
      </div>
    </Kit.Root>
  )
}
