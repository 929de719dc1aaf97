import { assert, it } from "@effect/vitest"
import { refuseWrongAddress } from "./refuseWrongAddress.ts"

const ask = (body: string, type: string, status = 200, address = "https://a") =>
  refuseWrongAddress(async () => new Response(body, { status, headers: { "content-type": type } }))(address).then(
    (response) => response.text(),
    (error: Error) => error.message,
  )

it("a web page is no answer of a model, but the user's mistake", async () => {
  assert.match(await ask("\n<!doctype html>", "text/html; charset=utf-8"), /leads to a web page/)
})

it.each(["localhost:11434/v1", "api.acme.example/v1"])("the address %s is refused at once", async (address) => {
  assert.match(await ask("{}", "application/json", 200, address), /doesn't begin with https:\/\/ or http:\/\//)
})

it.each([
  ["a stream that is called a page", "data: {}\n\n", "text/html", 200],
  ["a refusal", "<html>", "text/html", 503],
  ["an answer", '"<html>"', "application/json", 200],
  ["nothing", "", "text/html", 200],
])("%s arrives as it is", async (_, body, type, status) => {
  assert.strictEqual(await ask(body, type, status), body)
})

it.each([
  ["https://a/v1", 401, "arrived"],
  ["https://a.example/v1?state=1", 401, "leads on to https://a.example/v1."],
  ["https://a.example/v1", 405, "leads on to https://a.example/v1."],
  ["https://a.example/v1", 429, "arrived"],
])("where the address leads on to %s, a refusal with %s: %s", async (url, status, expected) => {
  const there = Object.defineProperties(new Response("arrived", { status }), {
    redirected: { value: true },
    url: { value: url },
  })
  const answer = refuseWrongAddress(async () => there)("https://a").then((response) => response.text())
  assert.include(await answer.catch((error: Error) => error.message), expected)
})
