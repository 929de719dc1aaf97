import Bonjour from "bonjour-service"
import { expect, it } from "vitest"
import { openServer } from "../testing/openServer.ts"

it("the local network finds a server that is announced, until it stops", async () => {
  await using engine = await openServer([], { hostname: "0.0.0.0", mdns: true, mdnsDomain: "deck.local" })
  const neighbour = new Bonjour()
  try {
    const { port } = engine.listener
    const found = Promise.withResolvers<string | undefined>()
    const gone = Promise.withResolvers<void>()
    const browser = neighbour.find({ type: "http" }, (service) => {
      if (service.port === port) found.resolve(service.host)
    })
    browser.on("down", (service: { readonly port: number }) => {
      if (service.port === port) gone.resolve()
    })
    expect(await found.promise).toBe("deck.local")
    await engine.listener.stop()
    await gone.promise
  } finally {
    await new Promise((done) => neighbour.destroy(done))
  }
})
