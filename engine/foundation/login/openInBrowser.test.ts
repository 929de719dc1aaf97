/*
 * Starts a harmless long sleep through openInBrowser, calls endAbandoned with the engine's mark,
 * and expects the sleep to be running still.
 */
import { randomUUID } from "node:crypto"
import { mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { expect, it, vi } from "vitest"
import { processesWith } from "../../../desktop/testing/processesWith.ts"
import { ENGINE_MARK, endAbandoned } from "../process/endAbandoned.ts"
import { openInBrowser } from "./openInBrowser.ts"

it.skipIf(process.platform !== "linux")("a browser that a login has started outlives a killed engine", async () => {
  const [folder, mark] = [mkdtempSync(join(tmpdir(), "browser-")), randomUUID()]
  // With exec the shell turns into the sleep, so one login leaves exactly one process, under the
  // command line that browsers looks for.
  writeFileSync(join(folder, "xdg-open"), "#!/bin/sh\nexec sleep 86321\n", { mode: 0o755 })
  vi.stubEnv("PATH", `${folder}:${process.env["PATH"]}`)
  vi.stubEnv(ENGINE_MARK, mark)
  const browsers = () => processesWith("sleep 86321").map((line) => Number.parseInt(line, 10))
  try {
    openInBrowser("https://example.com")
    // The spawn returns before the script has got as far as its exec, hence the polling.
    await expect.poll(browsers).toHaveLength(1)
    endAbandoned(mark)
    expect(browsers()).toHaveLength(1)
  } finally {
    for (const pid of browsers()) process.kill(pid)
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  }
})
