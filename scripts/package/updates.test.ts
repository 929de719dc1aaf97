import { expect, it } from "vitest"
import { publisherIn } from "./updates.ts"

it("nobody releases by mistake what can't be updated", () => {
  expect(publisherIn({})).toBeUndefined()
  const feed = { VANTELO_UPDATE_FEED: "https://example.com/latest.json" }
  for (const half of [feed, { VANTELO_UPDATE_KEY: "key.pem" }])
    expect(() => publisherIn(half)).toThrow("need each other")
})
