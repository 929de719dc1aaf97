import { rmSync } from "node:fs"
import { join } from "node:path"
import { type Benchmark, medianTime } from "../../../bench/Benchmark.ts"
import { pythonExecutable } from "../../runtime/testing/pythonExecutable.ts"
import { realSkillPack } from "../../runtime/testing/realSkillPack.ts"
import { writeOwnDeck } from "../../testing/ownDeck.ts"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { DazUrezidNativeFillAdapter } from "./DazUrezidNativeFillAdapter.ts"
import { WORKSPACE_NAME } from "./workspacePaths.ts"

const sourceRelativePath = "sources/originals/deck.pptx"

/** From the user's deck to all that can be changed in it. */
const openingTime = async (slides: number) => {
  using pack = await realSkillPack()
  using folder = temporaryFolder({ "sources/originals/.keep": "" })
  writeOwnDeck(join(folder.path, sourceRelativePath), slides)
  const project = { id: "deck", projectPath: folder.path, dazUrezidVersion: pack.manifest.default_version }
  const adapter = new DazUrezidNativeFillAdapter(pack.resolver, { pythonExecutable })
  return await medianTime(3, async () => {
    // What was opened once is kept.
    rmSync(join(folder.path, WORKSPACE_NAME), { recursive: true, force: true })
    const { slideCount } = await adapter.analyzeNativeFill({ project, sourceRelativePath })
    if (slideCount !== slides) throw new Error(`Only ${slideCount} slides were opened`)
  })
}

export const benchmarks: Benchmark[] = [
  {
    name: "opening a deck of 100 slides for filling",
    unit: "s",
    most: 5,
    measure: async () => (await openingTime(100)) / 1000,
  },
]
