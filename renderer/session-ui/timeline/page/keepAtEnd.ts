const nearby = 40

/** Whoever reads the end of the page goes on doing so while it grows. Answers what ends this. */
export const keepAtEnd = (growing: Element): (() => void) => {
  const page = document.scrollingElement ?? document.documentElement
  let isAtEnd = true
  let top = 0
  // The page may have grown since it was scrolled to its end. Only who scrolls up leaves that.
  const look = () => {
    const isNearby = page.scrollHeight - page.scrollTop - page.clientHeight < nearby
    isAtEnd = isNearby || (isAtEnd && page.scrollTop >= top)
    top = page.scrollTop
  }
  const observer = new ResizeObserver(() => {
    if (isAtEnd) page.scrollTop = page.scrollHeight
  })
  observer.observe(growing)
  document.addEventListener("scroll", look, { passive: true })
  return () => {
    observer.disconnect()
    document.removeEventListener("scroll", look)
  }
}
