import { spawn } from "node:child_process"
import { once } from "node:events"
import { readdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { createInterface } from "node:readline"
import { expect, it } from "vitest"
import { openGeneratedDeck } from "../../lifecycle/testing/openGeneratedDeck.ts"
import { openCalibration } from "./testing/openCalibration.ts"

const firstPage = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1280 720"><text x="80" y="100">0</text></svg>`

it(
  "a deck whose application was killed opens with the last edit that was confirmed",
  { timeout: 120_000 },
  async () => {
    using deck = await openGeneratedDeck()
    const pages = join(deck.projectPath, "svg_output")
    writeFileSync(join(pages, readdirSync(pages).toSorted()[0]!), firstPage)
    await deck.check()
    const script = join(import.meta.dirname, "testing/countUntilKilled.ts")
    for (const edits of [1, 4, 7]) {
      const application = spawn(process.execPath, [script, deck.storage.databasePath, deck.id], {
        stdio: ["ignore", "pipe", "inherit"],
      })
      using _ = { [Symbol.dispose]: () => void application.kill("SIGKILL") }
      const exit = once(application, "exit")
      const confirmed: number[] = []
      for await (const line of createInterface({ input: application.stdout })) {
        confirmed.push(Number(line))
        // What it was doing beside may be stored as well.
        if (confirmed.length === edits) application.kill("SIGKILL")
      }
      await exit
      const service = openCalibration(deck.storage.database)
      const { pages: opened } = await service.loadCalibration(deck.id)
      const { editing } = await service.loadCalibration(deck.id, { panel: "PAGE", pageId: opened[0]!.id })
      const [title] = editing!.document.elements
      const last = confirmed.at(-1)!
      expect([String(last), String(last + 1)]).toContain(title?.kind === "text" ? title.text : undefined)
    }
  },
)
