/**
 * Lets the page's scripts and the bridge script call each other, though they live in separate worlds of the document.
 * Both run this before any script of the page: the page's side waits for the bridge's to come forward.
 *
 * DOM events cross between the worlds at once, with structured clones of their details, so a call is answered before it
 * returns. Functions and promises can't be cloned: numbers stand for them, and both sides keep a list.
 */
export const linkWorlds = (side) => {
  const lentFunctions = new Map()
  const openPromises = new Map()
  const released = new FinalizationRegistry((id) => post({ type: "release", id }))
  let line
  let lastId = 0
  let answer

  const post = (message) => line.dispatchEvent(new CustomEvent(`from-${side}`, { detail: message }))

  const isPlain = (value) => {
    const prototype = Object.getPrototypeOf(value)
    return prototype === Object.prototype || prototype === null
  }

  const needsLending = (value) => {
    if (typeof value === "function") return true
    if (typeof value !== "object" || value === null) return false
    if (Array.isArray(value)) return value.some(needsLending)
    return value instanceof Promise || (isPlain(value) && Object.values(value).some(needsLending))
  }

  const lend = (value) => {
    if (!needsLending(value)) return { clone: value }
    const id = ++lastId
    if (typeof value === "function") {
      lentFunctions.set(id, value)
      return { call: id }
    }
    if (value instanceof Promise) {
      value.then(
        (result) => post({ type: "settle", id, result: lend(result) }),
        (error) => post({ type: "settle", id, failure: describe(error) }),
      )
      return { promise: id }
    }
    if (Array.isArray(value)) return { list: value.map(lend) }
    return { record: Object.entries(value).map(([key, field]) => [key, lend(field)]) }
  }

  const borrow = (value) => {
    if ("call" in value) {
      const borrowed = (...values) => call(value.call, values)
      released.register(borrowed, value.call)
      return borrowed
    }
    if ("promise" in value) return new Promise((...settle) => openPromises.set(value.promise, settle))
    if ("list" in value) return value.list.map(borrow)
    if ("record" in value) return Object.fromEntries(value.record.map(([key, field]) => [key, borrow(field)]))
    return value.clone
  }

  const describe = (error) =>
    error instanceof Error ? { name: error.name, message: error.message } : { name: "Error", message: String(error) }

  const raise = ({ name, message }) => Object.defineProperty(new Error(message), "name", { value: name })

  const call = (id, values) => {
    answer = undefined
    post({ type: "call", id, values: lend(values) })
    if (answer?.failure) throw raise(answer.failure)
    return answer && borrow(answer.result)
  }

  const run = ({ id, values }) => {
    try {
      return { type: "answer", result: lend(lentFunctions.get(id)(...borrow(values))) }
    } catch (error) {
      return { type: "answer", failure: describe(error) }
    }
  }

  const settle = ({ id, result, failure }) => {
    const [resolve, reject] = openPromises.get(id)
    openPromises.delete(id)
    if (failure) reject(raise(failure))
    else resolve(borrow(result))
  }

  const freeze = (value) => {
    if (typeof value === "object" && value !== null && isPlain(value)) Object.values(value).forEach(freeze)
    return Object.freeze(value)
  }

  const reactions = {
    call: (message) => post(run(message)),
    answer: (message) => (answer = message),
    settle,
    release: ({ id }) => lentFunctions.delete(id),
  }
  // The page's scripts can get hold of the line, so nothing that comes from there may change the bridge's world.
  if (side === "page") {
    reactions.publish = ({ name, value }) =>
      Object.defineProperty(globalThis, name, { value: freeze(borrow(value)), enumerable: true })
  }

  const open = (target) => {
    line = target
    line.addEventListener(side === "page" ? "from-bridge" : "from-page", ({ detail }) => reactions[detail.type](detail))
  }

  if (side === "page") {
    const meet = (event) => {
      event.stopImmediatePropagation()
      open(event.relatedTarget)
    }
    addEventListener("host-bridge", meet, { once: true, capture: true })
  } else {
    open(new EventTarget())
    dispatchEvent(new MouseEvent("host-bridge", { relatedTarget: line }))
  }

  return { publish: (name, value) => post({ type: "publish", name, value: lend(value) }) }
}
