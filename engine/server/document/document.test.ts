/*
 * Holds the published document against a running server and against the client's source. The first
 * two tests fetch the document from the server, build requests from it and send them through one
 * helper; the third checks the opening record of two event streams, and the last compares the
 * stored client with one generated in memory. Servers are held with `await using`, so they are
 * disposed of even when an expectation fails.
 */
import { Schema } from "effect"
import { expect, it } from "vitest"
import { readFileSync } from "node:fs"
import type { OpenApiDocument } from "./Components.ts"
import { EventRecord, GlobalEventRecord } from "./eventSchemas.ts"
import { openapi } from "./PublicApi.ts"
import { clientSource } from "./scripts/clientSource.ts"
import { type DescribedRequest, describedRequests, type Document, oddRequests } from "./testing/describedRequests.ts"
import { openServer } from "../testing/openServer.ts"

const openDescribed = async () => {
  // New sessions name a workspace.
  const engine = await openServer([[() => true, "Fine."]], { environment: { TESSARET_WORKSPACE_ID: "wrk_1" } })
  // Header values can't carry characters beyond Latin-1, so the folder is percent-encoded.
  const headers = { "x-tessaret-directory": encodeURIComponent(engine.folder()), "content-type": "application/json" }
  const document = (await (await fetch(`${engine.baseUrl}/doc`)).json()) as Document
  const send = async ({ method, path, query, body }: DescribedRequest) => {
    const url = new URL(path, engine.baseUrl)
    for (const [name, value] of Object.entries(query)) url.searchParams.set(name, `${value}`)
    // Only undefined leaves the body out, which GET needs, as fetch refuses a body there. An error
    // status doesn't reject, so the tests can judge it themselves.
    const response = await fetch(url, { method, headers, ...(body !== undefined && { body: JSON.stringify(body) }) })
    return { status: response.status, text: await response.text() }
  }
  return { engine, requests: describedRequests(document), send }
}

/** These have no end, end or change everything, or want a path or a place of another kind. */
const skipped =
  /events?$|subscribe|dispose|initGit|file\.list|control\.next|v2\.fs\.|v2\.session\.(create|list)|v2\.integration/

it("every request that the published document describes fits its route", async () => {
  const { engine, requests, send } = await openDescribed()
  // The helper opened the server but doesn't close it; from here on this test owns it.
  await using _ = engine
  const misfits: Array<unknown> = []
  // The configuration comes last: an invented one is of little use to the others.
  for (const request of requests.toReversed()) {
    if (skipped.test(request.operationId)) continue
    // An answer is a misfit if its text holds `"kind"`, the field with which a BadRequestError
    // names the part that didn't fit, or if its status is 500 or more. A 404 for an invented id
    // passes.
    const { status, text } = await send(request)
    // Anything else than a complaint about the request's form.
    if (text.includes('"kind"') || status >= 500) misfits.push([request.operationId, status, text])
  }
  expect(misfits).toEqual([])
}, 120_000)

/** What can't be searched or read is a failure of its own, and a new configuration opens the directory anew. */
const special = /find\.text|file\.read|config\.update/

it("odd values are refused or taken, and break nothing", async () => {
  const { engine, requests, send } = await openDescribed()
  await using _ = engine
  const broken = new Set<string>()
  for (const request of requests.toReversed()) {
    if (skipped.test(request.operationId) || special.test(request.operationId)) continue
    // The variants of one request go out together, while the requests themselves follow one
    // another, last to first.
    const answers = await Promise.all(oddRequests(request).map(send))
    if (answers.some(({ status }) => status >= 500)) broken.add(request.operationId)
  }
  expect([...broken]).toEqual([])
}, 120_000)

it("the streams of events begin as the document says", async () => {
  await using engine = await openServer()
  for (const [path, schema] of [
    ["/event", EventRecord],
    ["/global/event", GlobalEventRecord],
  ] as const) {
    const { body } = await fetch(engine.baseUrl + path)
    // Takes a single read for the first record. Without `data: ` at its very start and a line
    // break behind it, the pattern gives null and the test fails with a TypeError.
    const { value } = await body!.pipeThrough(new TextDecoderStream()).getReader().read()
    expect(Schema.is(schema)(JSON.parse(/^data: (.*)\n/.exec(`${value}`)![1]!))).toBe(true)
  }
})

it("the client is the one that the document gives", () => {
  const written = readFileSync(new URL("../../client/operations.ts", import.meta.url), "utf8")
  // Drops what a formatter may move or add: `(A | B)` on one line and the same union spread over
  // lines with leading bars both become `AB`.
  const withoutLayout = (source: string) => source.replaceAll(/[\s,;|()]/g, "")
  const source = clientSource(openapi() as unknown as OpenApiDocument)
  // Comparing to a boolean first keeps a failure down to the hint, instead of printing two whole
  // sources.
  const isCurrent = withoutLayout(written) === withoutLayout(source)
  expect(isCurrent, "run engine/server/document/scripts/writeClient.ts").toBe(true)
})
