import { existsSync, readFileSync, writeFileSync } from "node:fs"
import { connect } from "node:net"
import { join } from "node:path"
import { expect, it } from "vitest"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { until } from "../../testing/until.ts"
import { SingleInstance, type Visit } from "./SingleInstance.ts"

const visit: Visit = { commandLine: ["vantelo://open"], folder: "/" }

it("an instance hears its successors, and keeps nothing of what strangers send", async () => {
  using folder = temporaryFolder()
  const visits: Visit[] = []
  const first = new SingleInstance(folder.path, (each) => visits.push(each))
  expect(first.claim()).toBe(true)
  const address = join(folder.path, "instance.json")
  const { port } = await until(() => {
    try {
      return JSON.parse(readFileSync(address, "utf8")) as { readonly port: number }
    } catch {
      return undefined
    }
  })

  const stranger = connect({ port, host: "127.0.0.1" })
  stranger
    .on("error", () => {})
    .resume()
    .write("x".repeat(2 ** 16))
  await until(() => stranger.destroyed)

  const second = new SingleInstance(folder.path, () => {})
  expect(second.claim()).toBe(false)
  expect(await second.visit(visit)).toBe(true)
  expect(visits).toEqual([visit])
  first.release()
})

it("a damaged lock file stops no start", async () => {
  using folder = temporaryFolder({ "instance.lock": "garbage".repeat(1000) })
  const instance = new SingleInstance(folder.path, () => {})
  expect(instance.claim()).toBe(true)
  await until(() => existsSync(join(folder.path, "instance.json")))
  expect(new SingleInstance(folder.path, () => {}).claim()).toBe(false)
  instance.release()
  writeFileSync(join(folder.path, "instance.lock"), "")
})
