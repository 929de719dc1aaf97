import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { expect, it, vi } from "vitest"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { until } from "../../testing/until.ts"
import { createDesktopDraftStore } from "./createDesktopDraftStore.ts"

const open = () => {
  const folder = temporaryFolder()
  const file = join(folder.path, "drafts.sqlite")
  return Object.assign(folder, { file, store: createDesktopDraftStore(file) })
}

const documents = (file: string) => {
  using database = new DatabaseSync(file, { readOnly: true })
  return Object.fromEntries(
    database
      .prepare("SELECT key, value FROM document")
      .all()
      .map(({ key, value }) => [key, value]),
  )
}

it("drafts are there at once, and on the disk soon", async () => {
  using app = open()
  app.store.set("a", "1")
  app.store.set("b", "2")
  app.store.set("a", "3")
  expect([app.store.get("a"), documents(app.file)]).toEqual(["3", {}])
  await until(() => documents(app.file)["b"] === "2")
  app.store.set("a", undefined)
  expect(app.store.get("a")).toBeUndefined()
  app.store.close()
  expect(documents(app.file)).toEqual({ b: "2" })
})

it("what can't be written stays, and is written later", () => {
  using app = open()
  app.store.set("a", "1")
  using other = new DatabaseSync(app.file)
  other.exec("BEGIN IMMEDIATE")
  expect(() => app.store.flush()).toThrow("locked")
  expect(app.store.get("a")).toBe("1")
  other.exec("ROLLBACK")
  app.store.close()
  expect(documents(app.file)).toEqual({ a: "1" })
})

it("bytes last as long as a draft refers to them", () => {
  using app = open()
  const [kept, dropped] = ["kept", "dropped"].map((text) => app.store.putBlob(Buffer.from(text)))
  expect(app.store.putBlob(Buffer.from("kept"))).toBe(kept)
  app.store.set("a", JSON.stringify({ pages: [{ blob: { id: kept } }], blob: { id: 7 } }))
  app.store.set("b", "no JSON")
  app.store.close()
  const again = createDesktopDraftStore(app.file)
  expect([kept, dropped].map((id) => again.getBlob(id!)?.length)).toEqual([4, undefined])
  again.close()
})

it("a damaged file is set aside, so that the application starts", () => {
  using folder = temporaryFolder()
  const file = join(folder.path, "drafts.sqlite")
  writeFileSync(file, "This is no database. ".repeat(100))
  const onError = vi.fn()
  const store = createDesktopDraftStore(file, onError)
  store.set("a", "1")
  store.close()
  expect([onError.mock.calls.length, documents(file)]).toEqual([1, { a: "1" }])
})
