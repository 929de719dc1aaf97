/**
 * Chromium gives pages of a private scheme no storage, no workers and no origin of their own. So `qz://renderer` stays
 * the application's name for its pages, and the browser knows them under a name that never resolves: without the host
 * there is nothing behind it.
 */
export const pageOrigin = "https://renderer.qz.invalid"

/** An empty page for the host's own needs, which has nothing to do with the application's. */
export const hostPage = "https://host.qz.invalid/"

/**
 * Where the first window waits until its page is there. It is of the same site as the page, so both have one process,
 * which starts with the window.
 */
export const windowOrigin = "https://window.qz.invalid"

const scheme = "qz://renderer"

export const toBrowserAddress = (url: string): string =>
  isBelow(url, scheme) ? pageOrigin + url.slice(scheme.length) : url

export const toPageAddress = (url: string): string =>
  isBelow(url, pageOrigin) ? scheme + url.slice(pageOrigin.length) : url

export const isPage = (browserAddress: string): boolean => isBelow(browserAddress, pageOrigin)

const isBelow = (url: string, root: string) => url === root || url.startsWith(`${root}/`)
