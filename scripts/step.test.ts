import { afterEach, expect, it, vi } from "vitest"
import { run } from "./step.ts"

afterEach(() => void vi.unstubAllEnvs())

it("finds the project's programs although the path leads elsewhere", async () => {
  vi.stubEnv("PATH", "/nowhere")
  expect(await run({ name: "node", command: ["node", "--eval", ""] })).toBe(true)
})
