import { omit } from "solid-js"
import type { JSX } from "@solidjs/web"
import type { ClassProps } from "../ClassProps.ts"

export interface IconButtonV2Props extends Omit<JSX.ButtonHTMLAttributes<HTMLButtonElement>, "class">, ClassProps {
  readonly icon: JSX.Element
  readonly variant?: string | undefined
  readonly size?: string | undefined
  readonly state?: string | undefined
}

/** The newer icon button. It shows what it is given, so that one button can hold two icons and switch between them. */
export function IconButtonV2(props: IconButtonV2Props) {
  const rest = omit(props, "icon", "variant", "size", "state", "class", "classList")
  return (
    <button
      type="button"
      {...rest}
      data-component="icon-button-v2"
      data-variant={props.variant ?? "neutral"}
      data-size={props.size ?? "normal"}
      data-state={props.state}
      class={[props.class, props.classList]}
    >
      {props.icon}
    </button>
  )
}
