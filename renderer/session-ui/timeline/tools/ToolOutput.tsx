import type { JSX } from "@solidjs/web"
import { useI18n } from "../../kit/I18n.tsx"

interface ScrollRegionProps {
  readonly slot?: string
  readonly component?: string
  readonly children: JSX.Element
}

/** More than there is room for. It can be scrolled with the keyboard. */
export function ScrollRegion(props: ScrollRegionProps) {
  const { t } = useI18n()
  return (
    <div
      data-component={props.component}
      data-slot={props.slot}
      data-scrollable=""
      tabindex={0}
      role="region"
      aria-label={t("ui.scrollView.ariaLabel")}
    >
      {props.children}
    </div>
  )
}

/** What a tool has found. Paths and lines of files are no markdown, so they are shown as they are. */
export function ToolOutput(props: { readonly text: string }) {
  return (
    <ScrollRegion component="tool-output">
      <pre data-slot="tool-output-text">{props.text}</pre>
    </ScrollRegion>
  )
}
