import { randomUUID } from "node:crypto"
import { readdirSync, rmSync } from "node:fs"
import { join } from "node:path"
import { expect, it } from "vitest"
import { LocalProjectRecoveryPersistence } from "../../storage/LocalProjectRecoveryPersistence.ts"
import { listProjects } from "../../storage/SqliteProjectRepository.ts"
import { failedCheck, openGeneratedDeck } from "../testing/openGeneratedDeck.ts"
import { recoverInterruptedProjects } from "../project/recoverInterruptedProjects.ts"

it("a checked deck is delivered once, and made anew when its file is gone", async () => {
  using deck = await openGeneratedDeck()
  await expect(deck.deliver()).rejects.toThrow("PPTX export requires status READY_FOR_REVIEW")
  await deck.check()
  const first = await deck.deliver()
  expect(deck.project()).toMatchObject({ status: "COMPLETED", latestExportId: first.exportVersion.id })
  expect(readdirSync(join(deck.projectPath, "exports"))).toEqual(["v001.pptx"])

  // Only the state is as it was before the delivery.
  const reopen = () => deck.storage.database.exec("UPDATE projects SET status = 'READY_FOR_REVIEW'")
  reopen()
  expect(await deck.deliver()).toMatchObject({ reused: true, exportVersion: { version: 1 } })
  reopen()
  rmSync(join(deck.projectPath, "exports/v001.pptx"))
  expect((await deck.deliver()).exportVersion.version).toBe(2)
  const { versions } = await deck.history.load(deck.id)
  expect(versions.map(({ version, isLatest }) => [version, isLatest])).toEqual([
    [2, true],
    [1, false],
  ])
})

it("an issue names its page, and a deck with errors can be looked through", async () => {
  using deck = await openGeneratedDeck()
  deck.runtime.check = async () => failedCheck
  await deck.check()
  const { isCurrent, run, issues } = await deck.center.load(deck.id)
  expect({ isCurrent, status: run?.status, pages: issues.map(({ pageKey }) => pageKey) }).toEqual({
    isCurrent: true,
    status: "FAILED",
    pages: ["P02"],
  })
})

it("a check that breaks down can be repeated", async () => {
  using deck = await openGeneratedDeck()
  deck.runtime.check = () => Promise.reject(new Error("Python is gone"))
  await expect(deck.check()).rejects.toThrow("Python is gone")
  expect(deck.project().status).toBe("GENERATING")
})

it.each([
  ["fails without a word", new Error(""), "PPTX export failed"],
  ["fails with a reason", new Error("no room"), "no room"],
])("an export that %s is a failure with a message", async (_, error, message) => {
  using deck = await openGeneratedDeck()
  await deck.check()
  deck.runtime.exportFails = error
  await expect(deck.deliver()).rejects.toBe(error)
  expect(deck.project()).toMatchObject({ status: "FAILED", failure: { message, recoveryState: "EXPORTING" } })
})

it("pages that changed after their check are not delivered, and a refused copy leaves no version", async () => {
  using deck = await openGeneratedDeck()
  await deck.check()
  const refuse = () => Promise.reject(new Error("The user's disk is full"))
  const abort = new AbortController()
  const stop = async () => {
    abort.abort()
    await refuse()
  }
  await expect(deck.deliver({ beforeCommit: stop, signal: abort.signal })).rejects.toThrow()
  expect(deck.project().status).toBe("READY_FOR_REVIEW")
  expect(readdirSync(join(deck.projectPath, ".workflow-staging"))).toEqual([])
  deck.runtime.digest = "f".repeat(64)
  await expect(deck.deliver()).rejects.toThrow("does not match the current Quality Run")
  expect((await deck.history.load(deck.id)).versions).toEqual([])
})

it.each([
  ["QUALITY_CHECKING", "GENERATING"],
  ["EXPORTING", "READY_FOR_REVIEW"],
  ["PAUSED", "PAUSED"],
])("a project whose process died in %s goes on from %s", async (status, expected) => {
  using deck = await openGeneratedDeck()
  deck.storage.database.exec(`UPDATE projects SET status = '${status}'`)
  await recoverInterruptedProjects({
    listProjects: async () => listProjects(deck.storage.database),
    persistence: new LocalProjectRecoveryPersistence(deck.storage.database),
    id: randomUUID,
  })
  expect(deck.project().status).toBe(expected)
})
