import { spawnSync } from "node:child_process"
import { join } from "node:path"
import { readFileSync } from "node:fs"
import { expect, it } from "vitest"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { until } from "../../testing/until.ts"

const startAgain = JSON.stringify(join(import.meta.dirname, "startAgain.ts"))

it("an application that fails to come back leaves the reason in the file", async () => {
  using folder = temporaryFolder({
    "application.mjs": `
      import { startAgain, wasStartedAgain } from ${startAgain}
      if (wasStartedAgain()) throw new Error("Asked for " + process.argv[2])
      startAgain("errors.log")`,
  })
  const { status, stderr } = spawnSync(process.execPath, [join(folder.path, "application.mjs"), "a b"], {
    cwd: folder.path,
    encoding: "utf8",
  })
  expect(status, stderr).toBe(0)
  const errors = () => readFileSync(join(folder.path, "errors.log"), "utf8")
  await until(() => errors().includes("Error: Asked for a b"), errors)
})
