/**
 * Offers what can be done with a text or a picture, in place of the browser's menu: that one would search the web for
 * them, translate them, or look into the page. The focus stays where it is, for a text may close when it loses it.
 */
export const offerEditMenu = (signal) => {
  const texts = {
    en: { cut: "Cut", copy: "Copy", paste: "Paste", save: "Save image" },
    zh: { cut: "剪切", copy: "复制", paste: "粘贴", save: "保存图片" },
  }

  const style = new CSSStyleSheet()
  style.replaceSync(`
    :host { position: fixed; inset: auto; margin: 0; padding: 4px; border: 1px solid GrayText; border-radius: 8px;
      background: Canvas; color: CanvasText; font: 13px/1.4 system-ui, sans-serif; pointer-events: auto;
      box-shadow: 0 4px 16px rgb(0 0 0 / .2) }
    div { padding: 5px 28px 5px 12px; border-radius: 5px; cursor: default; user-select: none }
    .current { background: Highlight; color: HighlightText }`)

  // The browser asks for the place.
  const save = ({ currentSrc }) => {
    const name = /^https?:/.test(currentSrc) ? new URL(currentSrc).pathname.split("/").at(-1) : ""
    Object.assign(document.createElement("a"), { href: currentSrc, download: name || "image" }).click()
  }

  const offersFor = (target) => {
    const isEditable = target.matches(":read-write")
    // Nobody gets to see a password.
    const isReadable = getSelection().toString() !== "" && !target.matches("[type=password]")
    const edit = (command) => [command, () => signal({ edit: command })]
    return [
      ...(isEditable && isReadable ? [edit("cut")] : []),
      ...(isReadable ? [edit("copy")] : []),
      ...(isEditable ? [edit("paste")] : []),
      ...(target instanceof HTMLImageElement ? [["save", () => save(target)]] : []),
    ]
  }

  const draw = (names, { clientX, clientY }) => {
    const menu = Object.assign(document.createElement("div"), { popover: "manual", role: "menu" })
    const content = menu.attachShadow({ mode: "open" })
    content.adoptedStyleSheets = [style]
    const language = (document.documentElement.lang || navigator.language).startsWith("zh") ? "zh" : "en"
    const items = names.map((name) =>
      Object.assign(document.createElement("div"), { role: "menuitem", textContent: texts[language][name] }),
    )
    content.append(...items)
    document.documentElement.append(menu)
    menu.showPopover()
    menu.style.left = `${Math.max(0, Math.min(clientX, innerWidth - menu.offsetWidth))}px`
    menu.style.top = `${Math.max(0, Math.min(clientY, innerHeight - menu.offsetHeight))}px`
    return { menu, items }
  }

  let close = () => {}

  const open = (offers, place) => {
    const { menu, items } = draw(
      offers.map(([name]) => name),
      place,
    )
    const end = new AbortController()
    close = () => {
      end.abort()
      menu.remove()
    }
    let current = -1
    const mark = (next) => {
      current = next
      items.forEach((item, index) => item.classList.toggle("current", index === current))
    }
    const choose = (index) => {
      close()
      offers[index]?.[1]()
    }
    const move = (step) => mark((current + step + items.length) % items.length)
    const keys = {
      ArrowDown: () => move(1),
      ArrowUp: () => move(current < 0 ? 0 : -1),
      Enter: () => choose(current),
      " ": () => choose(current),
    }

    // Ahead of the page's own listeners, which would take a click on the menu for one beside their dialog.
    const heed = (type, react) => addEventListener(type, react, { capture: true, signal: end.signal })
    const take = (event) => {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
    const itemOf = (event) => items.findIndex((item) => event.composedPath().includes(item))
    const isInside = (event) => event.composedPath().includes(menu)
    heed("pointerdown", (event) => (isInside(event) ? event.stopImmediatePropagation() : close()))
    heed("mousedown", (event) => isInside(event) && take(event))
    heed("pointermove", (event) => mark(itemOf(event)))
    heed("click", (event) => {
      if (!isInside(event)) return
      take(event)
      if (itemOf(event) >= 0) choose(itemOf(event))
    })
    heed("keydown", (event) => {
      take(event)
      ;(keys[event.key] ?? close)()
    })
    heed("wheel", close)
    for (const type of ["blur", "resize"]) heed(type, ({ target }) => target === window && close())
  }

  // At the window, after the page's own listeners, which may have a menu of their own.
  addEventListener("contextmenu", (event) => {
    if (event.defaultPrevented) return
    event.preventDefault()
    close()
    const [target] = event.composedPath()
    const offers = target instanceof Element ? offersFor(target) : []
    if (offers.length > 0) open(offers, event)
  })
}
