/*
 * Draws a tool call as a trigger line with optional details below it. createOpenState holds
 * whether the card is open, and clicks reach it through `request`, which may refuse them.
 * TriggerContent draws the line from a structured title, a function or a ready element, and
 * Trigger picks the element around it: link, button or plain div. The details are either resolved
 * at once, so that empty ones can be noticed, or deferred until the card has been opened.
 */
import { children, createEffect, createMemo, createSignal, Match, Show, Switch, untrack } from "solid-js"
import type { JSX } from "@solidjs/web"
import * as Collapsible from "@kobalte/core/collapsible"
import { flag } from "../../kit/flag.ts"
import { Icon } from "../../kit/Icon.tsx"
import { isPending, type ToolStatus } from "../parts/isPending.ts"
import { AnimatedContent } from "./AnimatedContent.tsx"
import { createDeferredContent } from "./createDeferredContent.ts"
import { isTriggerTitle, StructuredTitle, type TriggerTitle } from "./TriggerTitle.tsx"

export interface BasicToolProps {
  readonly status?: ToolStatus | undefined
  /** A function gets whether the card is open, and is called once. */
  readonly trigger: TriggerTitle | ((open: () => boolean) => JSX.Element) | JSX.Element
  readonly children?: JSX.Element
  /**
   * Counts as having no content, so the card loses its arrow, its button and its details.
   */
  readonly hideDetails?: boolean | undefined
  readonly defaultOpen?: boolean | undefined
  /** Given by a caller who keeps the state itself. */
  readonly open?: boolean | undefined
  /**
   * Called with the wanted state, also when `forceOpen` causes the change.
   */
  readonly onOpenChange?: ((open: boolean) => void) | undefined
  /**
   * Goes straight to setOpen, so neither a pending call nor missing content holds it back.
   */
  readonly forceOpen?: boolean | undefined
  /** Stays open. */
  readonly locked?: boolean | undefined
  /**
   * Without it a pending card ignores clicks in both directions, also when it is already open.
   */
  readonly allowOpenWhilePending?: boolean | undefined
  /** Builds the content only when it is to be seen. */
  readonly defer?: boolean | undefined
  readonly animated?: boolean | undefined
  /**
   * Marks the line as clickable. By itself it makes no button: the role and the tab stop are given
   * just to a link without an address.
   */
  readonly clickable?: boolean | undefined
  readonly triggerAsLink?: boolean | undefined
  readonly triggerHref?: string | undefined
  /**
   * Runs for a link and for the collapsible button, but not for the plain div.
   */
  readonly onTriggerClick?: ((event: MouseEvent) => void) | undefined
  readonly onTriggerKeyDown?: ((event: KeyboardEvent) => void) | undefined
  readonly onSubtitleClick?: (() => void) | undefined
}

/** A call of a tool: one line that may open to show more. */
export function BasicTool(props: BasicToolProps) {
  const pending = () => isPending(props.status)
  // Each time that it is read, it may be made anew.
  const trigger = createMemo(() => props.trigger)
  const { open, setOpen } = createOpenState(props)
  // `defer` is read once, here and below, so changing it later has no effect. Without it the
  // content is ready from the start.
  const ready = untrack(() => props.defer) ? createDeferredContent(open) : () => true
  // Its mere presence counts for content that is built later.
  const content = untrack(() => props.defer) ? undefined : children(() => props.children)
  // Children that come to nothing, such as a condition that is false, leave a plain line without
  // an arrow. Deferred ones can't be looked at without building them.
  const hasContent = () => !props.hideDetails && (content ? content.toArray().some(isShown) : "children" in props)
  const mayToggle = () => hasContent() && (!pending() || props.allowOpenWhilePending === true)

  // A locked card refuses to close but may still be opened: with `locked` set, true passes and
  // false is dropped.
  const request = (wanted: boolean) => {
    if (mayToggle() && (wanted || !props.locked)) setOpen(wanted)
  }
  // The resolved children are reused here, since reading props.children again could build them a
  // second time. Deferred ones are built when `ready` turns true and dropped when it turns false.
  const details = () => <Show when={ready()}>{content ? content() : props.children}</Show>

  return (
    <Collapsible.Root open={open()} onOpenChange={request} class="tool-collapsible">
      <Trigger tool={props} hasContent={hasContent()} isPending={pending()}>
        <div data-component="tool-trigger" data-clickable={props.clickable ? "true" : undefined}>
          <div data-slot="basic-tool-tool-trigger-content">
            <div data-slot="basic-tool-tool-info">
              <TriggerContent
                trigger={trigger()}
                isPending={pending()}
                open={open()}
                onSubtitleClick={props.onSubtitleClick}
              />
            </div>
          </div>
          <Show when={mayToggle() && !props.locked}>
            <Arrow />
          </Show>
        </div>
      </Trigger>
      <Show when={hasContent()}>
        <Show when={props.animated} fallback={<Collapsible.Content>{details()}</Collapsible.Content>}>
          <AnimatedContent open={open()}>{details()}</AnimatedContent>
        </Show>
      </Show>
    </Collapsible.Root>
  )
}

/**
 * A 0 counts as shown, while null, undefined, empty text, true and false do not.
 */
const isShown = (node: unknown) => node !== null && node !== undefined && node !== "" && typeof node !== "boolean"

export const Arrow = () => (
  <span data-slot="collapsible-arrow">
    <Icon name="chevron-down" size="small" />
  </span>
)

type OpenProps = Pick<BasicToolProps, "open" | "defaultOpen" | "onOpenChange" | "forceOpen">

/** The state of a card, which its caller may keep. */
export const createOpenState = (props: OpenProps) => {
  // `defaultOpen` is just the starting value; later changes to it are not followed.
  const [own, setOwn] = createSignal(untrack(() => props.defaultOpen ?? false))
  const open = () => props.open ?? own()
  // With `open` given, the own signal stays untouched and the caller is merely told what is
  // wanted. The card then moves when the caller passes the new value.
  const setOpen = (wanted: boolean) => {
    if (props.open === undefined) setOwn(wanted)
    props.onOpenChange?.(wanted)
  }
  // Also watches `open`, so a card that is closed while `forceOpen` holds is asked to open again.
  createEffect(
    () => props.forceOpen === true && !open(),
    (isNeeded) => {
      if (isNeeded) setOpen(true)
    },
  )
  return { open, setOpen }
}

interface TriggerContentProps extends Pick<BasicToolProps, "trigger" | "onSubtitleClick"> {
  readonly isPending: boolean
  readonly open: boolean
}

/**
 * Functions and ready elements are no TriggerTitle and take the fallback.
 */
function TriggerContent(props: TriggerContentProps) {
  return (
    <Show when={isTriggerTitle(props.trigger) && props.trigger} fallback={contentOf(props.trigger, () => props.open)}>
      {(title) => <StructuredTitle {...title()} isPending={props.isPending} onSubtitleClick={props.onSubtitleClick} />}
    </Show>
  )
}

/**
 * Untracked, so that a signal read while the trigger is built doesn't build it again. The function
 * gets the accessor, not its value, and can still follow the state inside its own JSX.
 */
const contentOf = (trigger: BasicToolProps["trigger"], open: () => boolean): JSX.Element =>
  typeof trigger === "function" ? untrack(() => trigger(open)) : (trigger as JSX.Element)

interface TriggerProps {
  readonly tool: BasicToolProps
  readonly hasContent: boolean
  readonly isPending: boolean
  readonly children: JSX.Element
}

/** Only what does something is a button or a link. */
function Trigger(props: TriggerProps) {
  // Checked before the content, so a link wins over the collapsible button. Clicking it runs the
  // caller's handler and doesn't toggle the card by itself.
  const isLink = () => props.tool.triggerAsLink === true || props.tool.triggerHref !== undefined
  // An anchor without an address can't be reached by keyboard, hence the role and the tab stop.
  const isButton = () => props.tool.triggerHref === undefined && props.tool.clickable === true
  const hidesDetails = () => (props.tool.hideDetails ? "true" : undefined)
  return (
    <Switch
      fallback={
        <div data-slot="collapsible-trigger" data-hide-details={hidesDetails()}>
          {props.children}
        </div>
      }
    >
      <Match when={isLink()}>
        <a
          data-slot="collapsible-trigger"
          data-hide-details={hidesDetails()}
          href={props.tool.triggerHref}
          role={isButton() ? "button" : undefined}
          tabindex={isButton() ? 0 : undefined}
          onClick={(event) => props.tool.onTriggerClick?.(event)}
          onKeyDown={(event) => props.tool.onTriggerKeyDown?.(event)}
        >
          {props.children}
        </a>
      </Match>
      <Match when={props.hasContent}>
        <Collapsible.Trigger
          data-slot="collapsible-trigger"
          aria-busy={flag(props.isPending)}
          onClick={(event: MouseEvent) => props.tool.onTriggerClick?.(event)}
        >
          {props.children}
        </Collapsible.Trigger>
      </Match>
    </Switch>
  )
}
