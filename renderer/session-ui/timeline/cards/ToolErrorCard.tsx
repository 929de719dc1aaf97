/*
 * Draws a failed tool call as an error card that opens to show the message and a button to copy
 * it. The title and subtitle come from the caller first, then from what errorTitleKey and
 * errorTexts make of the tool and its error, and last from a general fallback. The open state
 * works as in BasicTool, through createOpenState, but without its limits on toggling. CopyError
 * keeps its own state for the copied mark.
 */
import { omit, Show } from "solid-js"
import type { JSX } from "@solidjs/web"
import * as Collapsible from "@kobalte/core/collapsible"
import { Card, CardDescription } from "../../kit/Card.tsx"
import { flag } from "../../kit/flag.ts"
import { useI18n } from "../../kit/I18n.tsx"
import { Icon } from "../../kit/Icon.tsx"
import { IconButton } from "../../kit/IconButton.tsx"
import { Tooltip } from "../../kit/Tooltip.tsx"
import { Arrow, createOpenState } from "./BasicTool.tsx"
import { createCopyState, keepFocus } from "./createCopyState.ts"
import { cleanError, errorTexts, errorTitleKey } from "./errorTexts.ts"

interface ToolErrorCardProps extends Omit<JSX.HTMLAttributes<HTMLDivElement>, "class" | "title" | "style"> {
  readonly tool: string
  readonly error: string
  readonly title?: string | undefined
  readonly subtitle?: string | undefined
  readonly href?: string | undefined
  readonly onSubtitleClick?: ((event: MouseEvent) => void) | undefined
  readonly defaultOpen?: boolean | undefined
  /**
   * When given, the caller decides, and clicks are just reported through onOpenChange.
   */
  readonly open?: boolean | undefined
  readonly onOpenChange?: ((open: boolean) => void) | undefined
}

/**
 * The props used here, which must not reach the Card with the remaining HTML attributes. A new
 * prop of this component has to be added to the list too, or it is passed on.
 */
const own = [
  ...(["tool", "error", "title", "subtitle", "href", "onSubtitleClick"] as const),
  ...(["defaultOpen", "open", "onOpenChange"] as const),
] as const

/**
 * Reports a refused clipboard as false instead of throwing, so createCopyState leaves its mark
 * unset.
 */
const writeText = async (text: string) => {
  try {
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    return false
  }
}

/** A call that has failed, and why. */
export function ToolErrorCard(props: ToolErrorCardProps) {
  const rest = omit(props, ...own)
  const { t } = useI18n()
  const { open, setOpen } = createOpenState(props)
  const texts = () => errorTexts(props.tool, props.error)
  const titleKey = () => errorTitleKey(props.tool)
  // An empty title from the caller is kept, since ?? passes over just null and undefined.
  const title = () => props.title ?? (titleKey() ? t(titleKey()!) : props.tool)
  // Here || is used, so an empty subtitle moves on to the next source as well.
  const subtitle = () => props.subtitle || texts().subtitle || t("ui.toolErrorCard.failed")
  // An address alone is not enough. Without a subtitle from the caller, the text stays part of the
  // button.
  const isLink = () => props.href !== undefined && props.subtitle !== undefined
  // Keeps the click from reaching handlers of elements around the card. The browser still follows
  // the address unless the callback prevents it.
  const follow = (event: MouseEvent) => {
    event.stopPropagation()
    props.onSubtitleClick?.(event)
  }

  return (
    <Card {...rest} variant="error" data-kind="tool-error-card" data-open={flag(open())}>
      <Collapsible.Root open={open()} onOpenChange={setOpen} class="tool-collapsible" data-open={flag(open())}>
        <div data-component="tool-trigger">
          <Collapsible.Trigger data-slot="collapsible-trigger">
            <span data-slot="basic-tool-tool-indicator" data-component="tool-error-card-icon">
              <Icon name="circle-ban-sign" size="small" stroke-width={1.5} />
            </span>
            <span data-slot="basic-tool-tool-title">{title()}</span>
            <Show when={!isLink()}>
              <span data-slot="basic-tool-tool-subtitle">{subtitle()}</span>
            </Show>
            <Arrow />
          </Collapsible.Trigger>
          {/* A link inside a button could not be reached by everybody. */}
          <Show when={isLink()}>
            <a data-slot="basic-tool-tool-subtitle" class="clickable subagent-link" href={props.href} onClick={follow}>
              {subtitle()}
            </a>
          </Show>
        </div>
        <Collapsible.Content>
          <div data-slot="tool-error-card-content">
            <CopyError error={props.error} />
            <Show when={texts().body}>
              <CardDescription>{texts().body}</CardDescription>
            </Show>
          </div>
        </Collapsible.Content>
      </Collapsible.Root>
    </Card>
  )
}

/**
 * The icon and label change together while `copied` holds, which is two seconds after the last
 * successful copy.
 */
function CopyError(props: { readonly error: string }) {
  const { t } = useI18n()
  const { copied, copy } = createCopyState(writeText)
  const label = () => t(copied() ? "ui.message.copied" : "ui.toolErrorCard.copyError")
  // The copied text is the whole cleaned error, not the shortened body that the card may show. If
  // cleaning leaves nothing, nothing is written and the label stays.
  const click = (event: MouseEvent) => {
    event.stopPropagation()
    void copy(cleanError(props.error))
  }
  return (
    <div data-slot="tool-error-card-copy">
      <Tooltip value={label()} placement="top" gutter={4}>
        <IconButton
          icon={copied() ? "check" : "copy"}
          size="normal"
          variant="ghost"
          aria-label={label()}
          onMouseDown={keepFocus}
          onClick={click}
        />
      </Tooltip>
    </div>
  )
}
