import { expect, it } from "vitest"
import { temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { exampleDraft, exampleTemplate } from "../testing/exampleTemplates.ts"
import { SqliteUserTemplateRepository } from "./SqliteUserTemplateRepository.ts"

const open = () => {
  const storage = temporaryStorage()
  return Object.assign(storage, { repository: new SqliteUserTemplateRepository(storage.database) })
}

it("a record that can't be read any more hides no other one, and keeps nobody from working", async () => {
  using storage = open()
  const { repository, database } = storage
  await repository.saveTemplate(exampleTemplate())
  await repository.saveTemplate(exampleTemplate({ id: "two", name: "Annual" }))
  await repository.saveDraft(exampleDraft())
  database.exec("UPDATE user_templates SET template_json = '{' WHERE id = 'one'")
  database.exec("UPDATE user_template_drafts SET draft_json = x'00'")
  expect((await repository.listTemplates()).items.map(({ id }) => id)).toEqual(["two"])
  expect(await repository.listDrafts()).toEqual({ items: [], unreadable: 1 })
  const next = exampleDraft({ id: "two" })
  await expect(repository.saveDraft(next)).rejects.toThrow("UNIQUE")
  await repository.releaseUnreadableDrafts()
  await repository.saveDraft(next)
})

it("names are taken whatever their letter case, and one draft at a time is worked on", async () => {
  using storage = open()
  const { repository } = storage
  await repository.saveTemplate(exampleTemplate())
  await expect(repository.saveTemplate(exampleTemplate({ id: "two", name: "QUARTERLY" }))).rejects.toThrow("UNIQUE")
  await repository.saveDraft(exampleDraft())
  await repository.saveDraft(exampleDraft({ id: "two", status: "FAILED" }))
  await expect(repository.saveDraft(exampleDraft({ id: "three" }))).rejects.toThrow("UNIQUE")
})

it("a draft ends in the moment in which its template appears, or not at all", async () => {
  using storage = open()
  const { repository } = storage
  await repository.saveTemplate(exampleTemplate({ id: "two" }))
  await repository.saveDraft(exampleDraft())
  await expect(repository.publishDraft("one", exampleTemplate())).rejects.toThrow("UNIQUE")
  expect((await repository.findDraftById("one"))?.id).toBe("one")
  await repository.publishDraft("one", exampleTemplate({ name: "Other" }))
  expect([await repository.findDraftById("one"), (await repository.findTemplateById("one"))?.name]).toEqual([
    undefined,
    "Other",
  ])
})
