import { omit } from "solid-js"
import type { JSX } from "@solidjs/web"
import { flag } from "./flag.ts"

interface ButtonProps extends Omit<JSX.ButtonHTMLAttributes<HTMLButtonElement>, "class" | "aria-busy"> {
  /** A view has one such button: what people do next. */
  readonly primary?: boolean | undefined
  /** For what stands beside other buttons. */
  readonly quiet?: boolean | undefined
  /** For the last yes to what can't be undone. */
  readonly danger?: boolean | undefined
  /** Whether what it does is going on: until that is over, nobody can press it again. */
  readonly busy?: boolean | undefined
  readonly "aria-busy"?: never
  readonly class?: string | undefined
}

/** A button with words. */
export function Button(props: ButtonProps) {
  const rest = omit(props, "primary", "quiet", "danger", "busy", "class")
  return (
    <button
      type="button"
      {...rest}
      class={[
        "button",
        props.class,
        { "button--primary": props.primary, "button--quiet": props.quiet, "button--danger": props.danger },
      ]}
      disabled={props.disabled || props.busy}
      aria-busy={flag(props.busy)}
    />
  )
}
