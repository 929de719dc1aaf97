import type { HostWindow } from "../../host/Host.ts"

/** Everything in a page that the keyboard reaches. */
const focusableSelector = [
  "a[href]",
  "button:not([disabled])",
  "input:not([disabled])",
  "select:not([disabled])",
  "textarea:not([disabled])",
  "summary",
  '[contenteditable="true"]',
  '[tabindex]:not([tabindex="-1"])',
].join(", ")

/** The elements of each window that look focused, as the debugger numbers them. */
const forcedFocusNodes = new WeakMap<HostWindow, Set<number>>()

/** The windows whose debugger was attached here. Somebody else's stays. */
const focusDebuggerOwners = new WeakSet<HostWindow>()

/** Shows all elements of a page that can have the focus as if they had it, to check how that looks. */
export const setForceFocus = (window: HostWindow, enabled: boolean): Promise<void> =>
  enabled ? forceFocus(window) : releaseFocus(window)

const forceFocus = async (window: HostWindow) => {
  if (!window.debugger.isAttached()) await attach(window)
  for (const domain of ["DOM", "CSS"]) await window.debugger.send(`${domain}.enable`)
  const page = await window.debugger.send("DOM.getDocument", { depth: -1, pierce: true })
  const query = { nodeId: readDocumentNodeId(page), selector: focusableSelector }
  const nodes = readNodeIds(await window.debugger.send("DOM.querySelectorAll", query))
  forcedFocusNodes.set(window, new Set([...(forcedFocusNodes.get(window) ?? []), ...nodes]))
  await showAs(window, nodes, ["focus", "focus-visible"])
}

const releaseFocus = async (window: HostWindow) => {
  if (window.debugger.isAttached()) await showAs(window, forcedFocusNodes.get(window) ?? [], [])
  forcedFocusNodes.delete(window)
  if (focusDebuggerOwners.delete(window)) await window.debugger.detach()
}

const attach = async (window: HostWindow) => {
  await window.debugger.attach()
  focusDebuggerOwners.add(window)
  window.debugger.once("detached", () => {
    focusDebuggerOwners.delete(window)
    forcedFocusNodes.delete(window)
  })
}

/** Elements may have gone meanwhile. */
const showAs = (window: HostWindow, nodes: Iterable<number>, forcedPseudoClasses: readonly string[]) =>
  Promise.allSettled(
    [...nodes].map((nodeId) => window.debugger.send("CSS.forcePseudoState", { nodeId, forcedPseudoClasses })),
  )

export const readDocumentNodeId = (answer: unknown): number => {
  const { root } = (answer ?? {}) as { readonly root?: { readonly nodeId?: unknown } | null }
  if (typeof root?.nodeId !== "number") throw new Error("Invalid DOM.getDocument response")
  return root.nodeId
}

export const readNodeIds = (answer: unknown): readonly number[] => {
  const { nodeIds } = (answer ?? {}) as { readonly nodeIds?: unknown }
  if (!Array.isArray(nodeIds) || !nodeIds.every((id) => typeof id === "number")) {
    throw new Error("Invalid DOM.querySelectorAll response")
  }
  return nodeIds
}
