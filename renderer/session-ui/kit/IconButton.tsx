import { omit } from "solid-js"
import type { JSX } from "@solidjs/web"
import type { ClassProps } from "./ClassProps.ts"
import { Icon, type IconName, type IconSize } from "./Icon.tsx"

export interface IconButtonProps extends Omit<JSX.ButtonHTMLAttributes<HTMLButtonElement>, "class">, ClassProps {
  readonly icon: IconName
  readonly variant?: "primary" | "secondary" | "ghost" | undefined
  readonly size?: "small" | "normal" | "large" | undefined
  readonly iconSize?: IconSize | undefined
}

/** A square button that shows an icon only: give it an `aria-label`. */
export function IconButton(props: IconButtonProps) {
  const rest = omit(props, "icon", "variant", "size", "iconSize", "class", "classList")
  return (
    <button
      type="button"
      {...rest}
      data-component="icon-button"
      data-icon={props.icon}
      data-size={props.size ?? "normal"}
      data-variant={props.variant ?? "secondary"}
      class={[props.class, props.classList]}
    >
      <Icon name={props.icon} size={props.iconSize ?? (props.size === "large" ? "normal" : "small")} />
    </button>
  )
}
