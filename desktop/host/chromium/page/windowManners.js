/** Keeps the page from what a browser does by itself and an application's window must not. */
export const keepWindowManners = (signal, mayInspect) => {
  const isOwn = (url) => new URL(url, document.baseURI).origin === location.origin
  const leave = (url) => {
    if (!isOwn(url)) signal({ leave: new URL(url, document.baseURI).href })
  }

  const staysInWindow = ({ button, ctrlKey, metaKey, shiftKey }, link) =>
    button === 0 && !ctrlKey && !metaKey && !shiftKey && (link.target === "" || link.target === "_self")

  // At the window, after the page's own listeners, which may have used the event.
  const followLink = (event) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href)
    if (!link || event.defaultPrevented || link.hasAttribute("download")) return
    if (event.type === "auxclick" && event.button !== 1) return
    // The host itself catches foreign pages that the window would load.
    if (staysInWindow(event, link) && /^(https?|blob|javascript):/.test(link.href)) return
    event.preventDefault()
    leave(link.href)
  }

  // Where a script goes, the browser would hand to another program, or show something that is no page of ours.
  const refuseOtherPrograms = (event) => {
    const { url } = event.destination
    if (!event.cancelable || event.downloadRequest !== null || /^https?:/.test(url)) return
    event.preventDefault()
    leave(url)
  }

  // A file dropped beside every target would be opened in place of the page.
  const refuseDrop = (event) => {
    if (event.defaultPrevented) return
    event.preventDefault()
    if (event.dataTransfer) event.dataTransfer.dropEffect = "none"
  }

  // Tabs, bookmarks, history, downloads, "open", "save page", "view source", printing, searching, and the browser's own zoom.
  const browserCommands = /^[dfghjlnopstu0=+-]$/i
  // Help and searching.
  const browserKeys = /^F[13]$/
  // On a keyboard without Latin letters, the browser goes by their usual places.
  const commandOf = ({ key, code }) => (/^[^\P{L}\p{Script=Latin}]$/u.test(key) ? code.replace("Key", "") : key)
  const inspects = (event, isCommand) =>
    event.key === "F12" || (isCommand && (event.shiftKey || event.altKey) && /^[cij]$/i.test(commandOf(event)))

  const refuseBrowserKey = (event) => {
    const isCommand = event.ctrlKey || event.metaKey
    const isTaskManager = event.key === "Escape" && event.shiftKey
    const isBrowsers =
      browserKeys.test(event.key) ||
      isTaskManager ||
      (isCommand && !event.altKey && browserCommands.test(commandOf(event)))
    if (isBrowsers || (!mayInspect && inspects(event, isCommand))) event.preventDefault()
  }

  const reportZoom = (event) => {
    if (!event.ctrlKey || event.defaultPrevented) return
    event.preventDefault()
    signal({ zoom: event.deltaY < 0 ? "in" : "out" })
  }

  addEventListener("click", followLink)
  addEventListener("auxclick", followLink)
  navigation.addEventListener("navigate", refuseOtherPrograms)
  addEventListener("dragover", refuseDrop)
  addEventListener("drop", refuseDrop)
  addEventListener("keydown", refuseBrowserKey)
  addEventListener("wheel", reportZoom, { passive: false })
  return { leave }
}
