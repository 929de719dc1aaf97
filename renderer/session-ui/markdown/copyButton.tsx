/*
 * Makes copy buttons as plain host elements and renders a component into each when the browser is
 * idle. The signals behind a button are kept in a weak map under its host, through which later
 * calls change its labels and state or end it. The copied state is also written on the host as a
 * data attribute, from which it is read back. A subtree with buttons has to be disposed of as well
 * as removed, because removal doesn't end the rendering.
 */
import { createSignal } from "solid-js"
import { render } from "@solidjs/web"
import { TooltipV2 } from "../kit/Tooltip.tsx"
import { Icon } from "../kit/v2/Icon.tsx"
import { IconButtonV2 } from "../kit/v2/IconButtonV2.tsx"

export interface CopyLabels {
  readonly copy: string
  readonly copied: string
}

interface CopyButtonState {
  readonly setLabels: (labels: CopyLabels) => void
  readonly setCopied: (copied: boolean) => void
  readonly dispose: () => void
}

export const copyButtonSlot = "markdown-copy-button"
const hostSelector = `[data-slot="${copyButtonSlot}"]`

/** The live parts of the buttons, which stand in elements that are not drawn by a component. */
const copyButtonState = new WeakMap<Element, CopyButtonState>()

function MarkdownCopyButton(props: { readonly labels: CopyLabels; readonly copied: boolean }) {
  // A function, since the component's body runs only once: reading it in the markup lets the
  // tooltip and the accessible name follow the props.
  const label = () => (props.copied ? props.labels.copied : props.labels.copy)
  return (
    <TooltipV2 value={label()} placement="top">
      <IconButtonV2
        size="normal"
        variant="ghost-muted"
        aria-label={label()}
        icon={
          <>
            <Icon name="outline-copy" data-copy-icon="" />
            <Icon name="check" data-check-icon="" />
          </>
        }
      />
    </TooltipV2>
  )
}

export const createCopyButton = (initial: CopyLabels): HTMLElement => {
  const host = document.createElement("div")
  host.dataset["slot"] = copyButtonSlot
  const [labels, setLabels] = createSignal(initial)
  const [copied, setCopied] = createSignal(false)
  let end: (() => void) | undefined
  // A text may bring hundreds of them at once, and nobody sees a button before the pointer is there.
  const start = requestIdleCallback(() => {
    end = render(() => <MarkdownCopyButton labels={labels()} copied={copied()} />, host)
  })
  // Covers both stages: before the idle callback has run, cancelling it prevents the rendering and
  // `end` is undefined; afterwards cancelling does nothing and `end` removes what was rendered.
  const dispose = () => {
    cancelIdleCallback(start)
    end?.()
  }
  // Stored before anything is rendered, so labels set in the meantime wait in the signals and
  // appear with the first rendering.
  copyButtonState.set(host, { setLabels, setCopied, dispose })
  return host
}

export const isCopied = (host: HTMLElement): boolean => host.dataset["copied"] === "true"

export const setCopyState = (host: HTMLElement, labels: CopyLabels, copied: boolean): void => {
  // A host without an entry, such as one that was disposed of, only has its attribute changed.
  const state = copyButtonState.get(host)
  state?.setLabels(labels)
  state?.setCopied(copied)
  if (copied) host.dataset["copied"] = "true"
  else delete host.dataset["copied"]
}

const disposeCopyButton = (host: Element) => {
  copyButtonState.get(host)?.dispose()
  copyButtonState.delete(host)
}

/**
 * Includes the root itself, which `querySelectorAll` would leave out, so a single host can be
 * passed as well as a whole subtree.
 */
export const copyButtonsIn = (root: Element): readonly HTMLElement[] => [
  ...(root instanceof HTMLElement && root.matches(hostSelector) ? [root] : []),
  ...root.querySelectorAll<HTMLElement>(hostSelector),
]

/** Ends the buttons of a subtree that is about to go. */
export const disposeCopyButtons = (root: Element): void => copyButtonsIn(root).forEach(disposeCopyButton)

export const copyButtonAround = (element: Element): HTMLElement | null => element.closest<HTMLElement>(hostSelector)
