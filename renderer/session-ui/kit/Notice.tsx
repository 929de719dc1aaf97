import type { JSX } from "@solidjs/web"
import { Icon, type IconName } from "./Icon.tsx"

export type Tone = "neutral" | "accent" | "success" | "warning" | "danger"

const icons: Readonly<Record<Tone, IconName>> = {
  neutral: "status",
  accent: "status",
  success: "circle-check",
  warning: "warning",
  danger: "warning",
}

interface NoticeProps {
  readonly tone: Tone
  readonly icon?: IconName | undefined
  /** Without a box, as the line below a form. */
  readonly line?: boolean
  /** Above the page, in sight wherever it is scrolled to. */
  readonly floating?: boolean
  readonly children: JSX.Element
}

/** What has happened, in the place where it matters. Only bad news interrupts a screen reader. */
export function Notice(props: NoticeProps) {
  return (
    <div
      class={["notice", { "notice--line": props.line, "notice--floating": props.floating }]}
      role={props.tone === "danger" ? "alert" : "status"}
      data-tone={props.tone}
    >
      <Icon name={props.icon ?? icons[props.tone]} />
      {props.children}
    </div>
  )
}
