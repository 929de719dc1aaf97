import { omit } from "solid-js"
import type { JSX } from "@solidjs/web"
import type { ClassProps } from "./ClassProps.ts"

type Style = JSX.CSSProperties | string | undefined

interface CardProps extends Omit<JSX.HTMLAttributes<HTMLDivElement>, "class" | "style">, ClassProps {
  /** "error", "warning", "success" and "info" have an accent of their own. */
  readonly variant?: string | undefined
  readonly style?: Style
}

const accents: ReadonlyMap<string, string> = new Map([
  ["error", "var(--v2-state-fg-danger)"],
  ["warning", "var(--icon-warning-active)"],
  ["success", "var(--icon-success-active)"],
  ["info", "var(--icon-info-active)"],
])

/** Adds the accent to a style of either form. */
const mix = (style: Style, accent: string | undefined): Style => {
  if (!accent) return style
  return typeof style === "string" ? `${style};--card-accent:${accent};` : { ...style, "--card-accent": accent }
}

/** A column of texts with a line in its accent beside it. */
export function Card(props: CardProps) {
  const rest = omit(props, "variant", "style", "class", "classList")
  return (
    <div
      {...rest}
      data-component="card"
      data-variant={props.variant ?? "normal"}
      class={[props.class, props.classList]}
      style={mix(props.style, accents.get(props.variant ?? "normal"))}
    />
  )
}

export function CardDescription(props: Omit<JSX.HTMLAttributes<HTMLDivElement>, "class"> & ClassProps) {
  const rest = omit(props, "class", "classList")
  return <div {...rest} data-slot="card-description" class={[props.class, props.classList]} />
}
