import { mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import sharp from "sharp"
import { userDataFolder } from "../app/identity.ts"
import { addSlides } from "../storage/testing/exampleRecords.ts"
import { temporaryStorage } from "../storage/testing/temporaryStorage.ts"
import { drawPage } from "./presentationPages.ts"

/** Of a camera's size. Noise takes as much room as details do, here about 2 MB. */
const photograph = () => {
  const noise = { type: "gaussian", mean: 128, sigma: 12 } as const
  return sharp({ create: { width: 4000, height: 3000, channels: 3, background: "gray", noise } })
    .jpeg({ quality: 80 })
    .toBuffer()
}

/** A finished deck with a photograph on each page, in the home of an application that hasn't started yet. */
export const addPhotographDeck = async (home: string, pageCount: number) => {
  const path = userDataFolder(home, { APPDATA: join(home, ".config"), XDG_CONFIG_HOME: join(home, ".config") })
  using storage = temporaryStorage({ path, [Symbol.dispose]: () => undefined })
  const project = await storage.addProject({
    name: "Photographs",
    workflowType: "quick-generate",
    status: "COMPLETED",
    pageCount,
  })
  const picture = await photograph()
  mkdirSync(join(project.projectPath, "images"), { recursive: true })
  for (const { file, pageIndex: pageNumber } of addSlides(storage.database, project)) {
    const title = `Photograph ${pageNumber}`
    const page = { pageNumber, totalPages: pageCount, pageType: "content", title, purpose: "", viewBox: "0 0 1280 720" }
    const image = `<image id="photograph" href="../images/${pageNumber}.jpg" x="900" y="60" width="320" height="120"/>`
    writeFileSync(join(project.projectPath, "images", `${pageNumber}.jpg`), picture)
    writeFileSync(join(project.projectPath, "svg_output", file), drawPage(page).replace("</svg>", `${image}</svg>`))
  }
  return { projectId: project.id, photographSize: picture.length }
}
