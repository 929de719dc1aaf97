// Runs in the page's head before anything is drawn, so that the first frame already has the stored colours.
;(() => {
  const builtIn = "qz-2"
  const formerBuiltIn = "qz-1"
  const cachedStyle = "tessaret-theme-css-"

  const storedTheme = () => {
    const id = localStorage.getItem("tessaret-theme-id") || builtIn
    if (id !== formerBuiltIn) return id
    localStorage.setItem("tessaret-theme-id", builtIn)
    localStorage.removeItem(cachedStyle + "light")
    localStorage.removeItem(cachedStyle + "dark")
    return builtIn
  }

  const id = storedTheme()
  const scheme = localStorage.getItem("tessaret-color-scheme") || "system"
  const dark = scheme === "dark" || (scheme === "system" && matchMedia("(prefers-color-scheme: dark)").matches)
  const mode = dark ? "dark" : "light"
  const background = dark ? "#080808" : "#fafafa"

  const root = document.documentElement
  root.dataset.theme = id
  root.dataset.colorScheme = mode
  root.style.backgroundColor = background
  document.querySelector('meta[name="theme-color"]')?.setAttribute("content", background)

  if (id === builtIn) return
  const variables = localStorage.getItem(cachedStyle + mode)
  if (!variables) return
  const style = document.createElement("style")
  style.id = "qz-theme-preload"
  const blend = dark ? "plus-lighter" : "multiply"
  style.textContent = `:root{color-scheme:${mode};--text-mix-blend-mode:${blend};${variables}}`
  document.head.append(style)
})()
