import { createRoot, createSignal, flush } from "solid-js"
import { beforeEach, expect, it } from "vitest"
import { later, settled } from "../../testing/openPage.tsx"
import { createLoader, type Loader } from "./createLoader.ts"

let questions: ReturnType<typeof later<string>>[]
let loader: Loader<string>
let setSource: (source: string) => void

beforeEach(() => {
  const [source, set] = createSignal("a")
  setSource = set
  questions = []
  createRoot(() => {
    loader = createLoader(() => {
      const question = later<string>()
      questions.push(question)
      return question.promise
    }, source)
  })
  flush()
})

const answer = async (index: number, value: string) => {
  questions[index]!.answer(value)
  await settled()
}
const state = () => [loader.value(), loader.loading(), loader.failed()]

it("keeps the last value while it loads again, and after that fails", async () => {
  expect(state()).toEqual([undefined, true, false])
  await answer(0, "first")
  void loader.reload()
  expect(state()).toEqual(["first", false, false])
  questions[1]!.refuse(new Error("offline"))
  await settled()
  expect(state()).toEqual(["first", false, true])
})

it("drops answers that are older than the latest question, source or action", async () => {
  void loader.reload()
  await answer(1, "second")
  await answer(0, "first")
  expect(loader.value()).toBe("second")

  void loader.reload()
  setSource("b")
  flush()
  await answer(2, "for a")
  expect(loader.value()).toBe("second")
  await answer(3, "for b")
  expect(loader.value()).toBe("for b")

  void loader.refresh()
  loader.accept("changed")
  await answer(4, "before the change")
  expect(loader.value()).toBe("changed")
})

it("asks nothing more from a timer while a question is open", async () => {
  void loader.refresh()
  expect(questions).toHaveLength(1)
  await answer(0, "first")
  void loader.refresh()
  void loader.refresh()
  expect(questions).toHaveLength(2)
})
