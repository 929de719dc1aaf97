import { expect, it } from "vitest"
import { type Answer, refuse } from "../../../testing/answers.ts"
import { openServer } from "../../testing/openServer.ts"

const random = /^[a-z]+-[a-z]+$/
const answers: ReadonlyArray<readonly [task: string, answer: Answer, name: RegExp]> = [
  ["Pay", "Refactor\nthe payment service module", /^refactor-the-payment$/],
  ["Night", "<think>\nHm\n</think>\nAdd Dark Mode.", /^add-dark-mode$/],
  ["深色", "添加深色模式", random],
  ["Silence", " ", random],
  ["Refusal", refuse(400), random],
]

it("a copy is named after its task, and by chance when the model knows no name", async () => {
  const answerTo = (asked: string) => answers.find(([task]) => asked.endsWith(`\n${task}`))?.[1] ?? "Unknown"
  await using engine = await openServer(({ messages }) => answerTo(messages.at(-1)?.text ?? ""))
  const folder = engine.folder()
  const nameFor = async (context?: string) => {
    const answer = await engine.ask(folder, "POST /experimental/project/any/copy/generate-name", { context })
    return answer.body.name
  }
  expect(await nameFor()).toMatch(random)
  expect(await nameFor(" \n")).toMatch(random)
  expect(engine.model.requests).toHaveLength(0)
  for (const [task, , name] of answers) expect(await nameFor(` ${task} `)).toMatch(name)
  expect(engine.model.requests.length).toBeGreaterThanOrEqual(answers.length)
})
