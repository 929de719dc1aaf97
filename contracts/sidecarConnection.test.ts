import { expect, it } from "vitest"
import { serverReadyDataSchema } from "./sidecarConnection.ts"
import { issuesOf } from "./testing/issuesOf.ts"

it("the engine's server listens on this machine only", () => {
  const passes = (url: string) => issuesOf(serverReadyDataSchema, { url, username: null, password: null }).length === 0
  const accepted = ["http://127.0.0.1:4096", "http://localhost:65535/", "http://[::1]"]
  const refused = [
    "https://127.0.0.1:4096",
    "http://192.168.0.2:4096",
    "http://localhost.example.com",
    "http://127.0.0.1:4096/path",
    "http://127.0.0.1:0",
    "http://127.0.0.1:70000",
    "http://user@localhost",
    "HTTP://localhost",
  ]
  expect(accepted.filter((url) => !passes(url))).toEqual([])
  expect(refused.filter(passes)).toEqual([])
})

it("a connection tells what is wrong with it", () => {
  expect(issuesOf(serverReadyDataSchema, { url: "http://example.com", username: null, password: null })).toEqual([
    "url: Sidecar URL must use HTTP on a loopback host",
  ])
  expect(issuesOf(serverReadyDataSchema, { url: "http://localhost", username: "tessaret", port: 1 })).toEqual([
    "password",
    "port",
  ])
})
