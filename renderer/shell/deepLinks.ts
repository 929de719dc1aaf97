import type { VanteloBridge } from "../bridge/VanteloBridge.ts"

declare global {
  interface Window {
    __TESSARET__?: { deepLinks?: string[] }
  }
}

const deliver = (urls: readonly string[]) => {
  if (urls.length === 0) return
  const page = (window.__TESSARET__ ??= {})
  page.deepLinks ??= []
  page.deepLinks.push(...urls)
  window.dispatchEvent(new CustomEvent("tessaret:deep-link", { detail: { urls } }))
}

/** Keeps the links with which the system has opened the application, for any part of the page that asks for them. */
export const deliverDeepLinks = (api: Pick<VanteloBridge, "consumeInitialDeepLinks" | "onDeepLink">): void => {
  api.consumeInitialDeepLinks().then(deliver, () => {})
  api.onDeepLink(deliver)
}
