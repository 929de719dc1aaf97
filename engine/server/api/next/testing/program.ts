/**
 * A program that uses the engine over HTTP and knows nothing else of it. It gives an agent work, answers what the agent asks,
 * and says what it heard:
 *
 *     node program.ts http://127.0.0.1:4096 /a/folder
 */
const [, , baseUrl = "", directory = ""] = process.argv

const ask = async (method: string, path: string, body?: unknown) => {
  const headers = { "content-type": "application/json" }
  const response = await fetch(baseUrl + path, {
    method,
    headers,
    ...(body !== undefined && { body: JSON.stringify(body) }),
  })
  const text = await response.text()
  return { status: response.status, data: text ? JSON.parse(text).data : undefined }
}

async function* follow(path: string) {
  const response = await fetch(baseUrl + path)
  let text = ""
  for await (const chunk of response.body!.pipeThrough(new TextDecoderStream())) {
    const records = (text + chunk).split("\n\n")
    text = records.pop() ?? ""
    for (const record of records) if (record.startsWith("data: ")) yield JSON.parse(record.slice(6))
  }
}

const everywhere = follow("/api/event")
const { value: greeting } = await everywhere.next()
const { data: session } = await ask("POST", "/api/session", { location: { directory } })
const path = `/api/session/${session.id}`
await ask("POST", `${path}/prompt`, { prompt: { text: "Ask me" } })

const answers: Array<unknown> = []
for await (const { type, data, location } of everywhere) {
  if (type !== "question.v2.asked") continue
  const open = (await ask("GET", `${path}/question`)).data
  const reply = () => ask("POST", `${path}/question/${data.id}/reply`, { answers: [["Blue"]] })
  const both = await Promise.all([reply(), reply()])
  answers.push(location, open.length, both.map(({ status }) => status).toSorted())
  break
}

/** Every event once, though the connection breaks after each. */
const numbers: Array<number> = []
while (numbers.length < 4) {
  for await (const { durable } of follow(`${path}/event?after=${numbers.at(-1) ?? 0}`)) {
    numbers.push(durable.seq)
    break
  }
  if (numbers.length < 4) await ask("POST", `${path}/agent`, { agent: `a${numbers.length}` })
}
const { data: history } = await ask("GET", `${path}/history`)
const stored = history.map(({ durable }: { durable: { seq: number } }) => durable.seq)

process.stdout.write(JSON.stringify({ greeting, answers, numbers, stored }))
process.exit(0)
