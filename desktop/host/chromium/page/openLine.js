/**
 * The bridge script's line to the host. `post` takes short texts. Whatever is longer, or holds bytes, is a parcel: the
 * body of a request to the host's server, which is many times faster. The secret in front keeps the page's scripts from
 * sending parcels themselves; in a header or an address they could read it, or it would cost a second request.
 */
export const openLine = (post, { server, secret, longest }) => {
  const bytesKey = "\u0000bytes"
  const pageId = crypto.randomUUID()
  const calls = new Map()
  const listeners = new Map()
  const request = async (path, content) => {
    const body = new Blob([secret, ...content])
    const response = await fetch(server + path, { method: "POST", body }).catch(() => {
      throw new Error("The host can't be reached. The page's content policy has to allow http://127.0.0.1:*")
    })
    if (!response.ok) throw new Error("The message was refused")
    return response
  }

  let lastCall = 0
  let uploads = 0
  let outgoing = Promise.resolve()
  let events = Promise.resolve()

  const asBytes = (value) => {
    if (value instanceof ArrayBuffer) return new Uint8Array(value)
    return ArrayBuffer.isView(value) ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength) : undefined
  }

  const pack = (message) => {
    const parts = []
    const text = JSON.stringify(message, (_key, value) => {
      const bytes = asBytes(value)
      return bytes ? { [bytesKey]: parts.push(bytes) - 1 } : value
    })
    return { text, parts }
  }

  const unpack = (text, parts = []) =>
    JSON.parse(text, (_key, value) =>
      value && typeof value === "object" && bytesKey in value ? parts[value[bytesKey]] : value,
    )

  // A parcel: how many chunks, the length of each, then the chunks. The first one is the text.
  const wrap = ({ text, parts }) => {
    const chunks = [new TextEncoder().encode(text), ...parts]
    const lengths = Uint32Array.of(chunks.length, ...chunks.map((chunk) => chunk.length))
    return [lengths, ...chunks]
  }

  const unwrap = (parcel) => {
    const [count] = new Uint32Array(parcel, 0, 1)
    let start = 4 * (count + 1)
    const chunks = [...new Uint32Array(parcel, 4, count)].map(
      (length) => new Uint8Array(parcel.slice(start, (start += length))),
    )
    return unpack(new TextDecoder().decode(chunks[0]), chunks.slice(1))
  }

  // Later messages wait for a long one, so that the host hears them in order.
  const transmit = (message) => {
    const packed = pack(message)
    const isShort = packed.parts.length === 0 && packed.text.length <= longest
    if (isShort && uploads === 0) return Promise.resolve(post(packed.text))
    uploads++
    const sent = outgoing
      .then(() => (isShort ? post(packed.text) : request("/send", wrap(packed))))
      .finally(() => uploads--)
    outgoing = sent.catch(() => {})
    return sent
  }

  const settle = ({ call, value, error }) => {
    const [resolve, reject] = calls.get(call) ?? []
    calls.delete(call)
    if (error === undefined) resolve?.(value)
    else reject?.(new Error(error))
  }

  const announce = ({ channel, values }) => {
    for (const listener of [...(listeners.get(channel) ?? [])]) {
      try {
        listener(...values)
      } catch (error) {
        console.error(error)
      }
    }
  }

  const open = async ({ parcel }) => unwrap(await (await request("/collect", [parcel])).arrayBuffer())

  return {
    receive(text) {
      const message = unpack(text)
      const whole = "parcel" in message ? open(message) : message
      if ("call" in message) {
        Promise.resolve(whole).then(settle, (error) => settle({ call: message.call, error: error.message }))
      } else
        events = events
          .then(() => whole)
          .then(announce)
          .catch(console.error) // a later event waits for a longer one
    },
    signal: (signal) => post(JSON.stringify({ signal })),
    invoke: (channel, ...values) =>
      new Promise((resolve, reject) => {
        const call = `${pageId}:${++lastCall}`
        calls.set(call, [resolve, reject])
        transmit({ call, channel, values }).catch((error) => settle({ call, error: error.message }))
      }),
    send: (channel, ...values) => void transmit({ channel, values }).catch(console.error),
    on(channel, listener) {
      const entry = (...values) => listener(...values)
      listeners.set(channel, (listeners.get(channel) ?? new Set()).add(entry))
      return () => void listeners.get(channel).delete(entry)
    },
  }
}
