import { assert, describe, it } from "@effect/vitest"
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import * as ConfigManaged from "./ConfigManaged.ts"

describe("the managed directory", () => {
  it.each<[NodeJS.Platform, Record<string, string>, string]>([
    ["linux", {}, "/etc/tessaret"],
    ["darwin", {}, "/Library/Application Support/tessaret"],
    ["win32", { ProgramData: "D:\\Data" }, "D:\\Data\\tessaret"],
    ["win32", {}, "C:\\ProgramData\\tessaret"],
    ["linux", { TESSARET_TEST_MANAGED_CONFIG_DIR: "/x" }, "/x"],
  ])("on %s with %j is %s", (platform, env, expected) => {
    assert.strictEqual(ConfigManaged.managedConfigDir(env, platform), expected)
  })
})

it("managed preferences come from the first file that can be converted, without what the profile says of itself", async () => {
  const folder = await mkdtemp(join(tmpdir(), "managed-"))
  try {
    const [missing, broken, good] = ["missing", "broken", "good"].map((name) => join(folder, name)) as [
      string,
      string,
      string,
    ]
    await writeFile(broken, "")
    await writeFile(good, JSON.stringify({ PayloadUUID: "1", _manualProfile: true, share: "disabled" }))
    const toJson = async (file: string) => (await readFile(file, "utf8")) || undefined
    assert.deepStrictEqual(await ConfigManaged.firstPreferences([missing, broken, good], toJson), {
      source: `mobileconfig:${good}`,
      text: '{"share":"disabled"}',
    })
  } finally {
    await rm(folder, { recursive: true })
  }
})
