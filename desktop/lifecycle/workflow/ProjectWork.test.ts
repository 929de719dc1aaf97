import { expect, it } from "vitest"
import { ProjectWork } from "./ProjectWork.ts"

it("who has to be alone with a project refuses others until it has ended, also badly", async () => {
  const work = new ProjectWork()
  const done: string[] = []
  const change = (name: string, id = "a") => work.alone(id, "changing", async () => done.push(name))
  const first = change("first")
  await expect(change("second")).rejects.toThrow("still running")
  await Promise.all([first, change("other", "b")])
  await expect(work.alone("a", "planning", () => Promise.reject(new Error("no")))).rejects.toThrow("no")
  await change("next")
  expect(done).toEqual(["first", "other", "next"])
})
