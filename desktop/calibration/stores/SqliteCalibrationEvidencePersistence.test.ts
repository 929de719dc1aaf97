/*
 * Runs the evidence and history stores on a temporary database and checks what still counts after
 * newer checks, edits and revocations. `checkedDeck` sets up a calibrated project and hands out
 * helpers that share one variable, the current version: `edit` moves it on, and later calls of
 * `check` and `load` follow. The order of calls in a test therefore decides which version a check
 * belongs to. Refused writes are tested by their message and, in places, by what the database
 * holds afterwards.
 */
import { randomUUID } from "node:crypto"
import type { CalibrationEvidence, WarningAcceptance } from "@vantelo/contracts/calibration"
import type { QualityCenterIssue } from "@vantelo/contracts/quality"
import { someTime } from "@vantelo/contracts/testing/samples"
import { describe, expect, it } from "vitest"
import { issueTable, runTable } from "../../storage/quality/qualityTables.ts"
import { everythingIn, issueOf, qualityRunOf } from "../../storage/testing/exampleRecords.ts"
import { temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { carriedId, ruleIdOf } from "./CheckEvidence.ts"
import { SqliteCalibrationEvidencePersistence } from "./SqliteCalibrationEvidencePersistence.ts"
import { SqliteCalibrationHistoryPersistence } from "./SqliteCalibrationHistoryPersistence.ts"
import { calibratedProject, checkpointOf, draftOf } from "./testing/calibratedProject.ts"

/** A deck whose checks, decisions and versions are made by one call each. */
const checkedDeck = async (storage: ReturnType<typeof temporaryStorage>) => {
  const { project, versions, baseline, pages } = await calibratedProject(storage)
  const store = new SqliteCalibrationEvidencePersistence(storage.database)
  // The fields that place an issue on a page. Index 1 gives the key "P01".
  const [first, second] = pages.map(({ slideId, pageIndex }) => ({ slideId, pageIndex, pageKey: `P0${pageIndex}` }))
  let current = baseline

  /** A check of the whole deck that finds these issues. */
  const check = async (...issueFields: ReadonlyArray<Partial<QualityCenterIssue>>) => {
    // The counts take each issue for a warning, even one that a test gives the severity "error".
    // The store doesn't read them to decide what can be accepted: it goes by the severity of the
    // issue rows.
    const run = qualityRunOf(project, { warningCount: issueFields.length })
    runTable.insert(storage.database, run)
    const issues = issueFields.map((fields) => issueOf(run, fields))
    for (const issue of issues) issueTable.insert(storage.database, issue)
    const evidence: CalibrationEvidence = {
      id: randomUUID(),
      calibrationVersionId: current.id,
      qualityRunId: run.id,
      scope: { kind: "DECK" },
      category: "FINAL_QUALITY",
      result: issues.length > 0 ? "PASSED_WITH_WARNINGS" : "PASSED",
      errorCount: 0,
      warningCount: issues.length,
      current: true,
      checkedAt: someTime,
    }
    // Had the store found an equal check, it would answer with that one and its other ID, and this
    // would fail. So each call of `check` is known to have stored something new.
    expect(await store.ensureEvidence(project.id, evidence)).toEqual(evidence)
    return { run, issues, evidence }
  }
  const accept = (
    { evidence, run }: Awaited<ReturnType<typeof check>>,
    issue: QualityCenterIssue,
    fields: Partial<WarningAcceptance> = {},
  ) => {
    // `pageId` is left out for an issue without a slide, since the store wants the two to be
    // equal, undefined included. `fields` comes last, so that a test can spoil a single value.
    const acceptance: WarningAcceptance = {
      id: randomUUID(),
      calibrationVersionId: evidence.calibrationVersionId,
      evidenceId: evidence.id,
      issueId: issue.id,
      ruleId: ruleIdOf(issue),
      ...(issue.slideId && { pageId: issue.slideId }),
      reason: "CONTENT_REVIEWED",
      current: true,
      acceptedAt: someTime,
      ...fields,
    }
    return store.acceptWarning(project.id, acceptance, run.id)
  }
  const confirm = ({ evidence }: { readonly evidence: CalibrationEvidence }) =>
    store.confirmDelivery(project.id, {
      id: randomUUID(),
      calibrationVersionId: evidence.calibrationVersionId,
      evidenceId: evidence.id,
      current: true,
      confirmedAt: someTime,
    })
  /** A version in which only this slide is another. */
  const edit = async ({ slideId }: { readonly slideId: string }) => {
    // The draft has to be saved before the checkpoint that turns it into a version.
    const draft = draftOf(current, slideId)
    await versions.saveDraft(draft)
    // From here on the earlier version is stale for writes, while `baseline` still names the first
    // one.
    current = await versions.checkpoint(...checkpointOf(current, draft))
    return current
  }
  // The default is taken at the time of the call, so after an edit it is the new version.
  const load = (versionId = current.id) => store.load(project.id, versionId)
  return { project, store, baseline, first: first!, second: second!, check, accept, confirm, edit, load }
}

/**
 * Outdated records are loaded too, so tests that ask what counts have to filter.
 */
const currentOnes = <Item extends { readonly current: boolean }>(items: readonly Item[]) =>
  items.filter(({ current }) => current)

describe("evidence", () => {
  it("of a page is kept once for each version", async () => {
    using storage = temporaryStorage()
    const { project, store, baseline, first, second, load } = await checkedDeck(storage)
    // Without a Quality Run, as a local check of one page has none.
    const evidenceOf = ({ slideId: pageId }: typeof first, errorCount: number): CalibrationEvidence => ({
      id: randomUUID(),
      calibrationVersionId: baseline.id,
      scope: { pageId, kind: "PAGE" },
      category: "LOCAL_CHECK",
      result: "FAILED",
      errorCount,
      warningCount: 0,
      current: true,
      checkedAt: someTime,
    })
    const evidence = evidenceOf(first, 1)
    expect(await store.ensureEvidence(project.id, evidence)).toEqual(evidence)
    // Another ID and two errors instead of one, but the same version, category and page: the
    // stored evidence comes back, still with one error.
    expect(await store.ensureEvidence(project.id, evidenceOf(first, 2))).toEqual(evidence)
    // The other page is another scope, which makes the second record.
    await store.ensureEvidence(project.id, evidenceOf(second, 2))
    expect((await load()).evidence).toHaveLength(2)
  })

  it("of a newer check outdates the older one, and the decisions on it", async () => {
    using storage = temporaryStorage()
    const { project, store, check, accept, confirm, load } = await checkedDeck(storage)
    const older = await check({})
    await accept(older, older.issues[0]!)
    const confirmation = await confirm(older)
    const decided = await load()
    expect(decided).toEqual({ evidence: [older.evidence], warningAcceptances: [expect.anything()], confirmation })
    // The same run under a new ID is no newer check. It must not outdate the decisions, so
    // everything loads as before.
    await store.ensureEvidence(project.id, { ...older.evidence, id: randomUUID() })
    expect(await load()).toEqual(decided)

    // A new run without issues. It outdates the older evidence, the acceptance and the
    // confirmation, and there is no warning to accept again.
    const newer = await check()
    const { evidence, warningAcceptances, confirmation: outdated } = await load()
    expect([currentOnes(evidence), currentOnes(warningAcceptances)]).toEqual([[newer.evidence], []])
    // With no current confirmation left, `load` falls back to the last one, which now says that it
    // doesn't count.
    expect(outdated).toEqual({ ...confirmation, current: false })
  })

  it("names a check of the project, and its current version", async () => {
    using storage = temporaryStorage()
    const { project, store, first, check, accept, confirm, edit, load, baseline } = await checkedDeck(storage)
    const checked = await check({})
    const { evidence } = checked
    // Tried while the version is still current, or the version would be refused before the run is
    // looked up.
    const unknown = { ...evidence, id: randomUUID(), qualityRunId: randomUUID() }
    await expect(store.ensureEvidence(project.id, unknown)).rejects.toThrow("Quality Run was not found")
    const acceptance = await accept(checked, checked.issues[0]!)
    // Makes the baseline stale, and with it whatever names it.
    await edit(first)
    // The last is a read: an old version can be loaded, but not under another project. It fails
    // with the same message.
    const writes = [
      () => store.ensureEvidence(project.id, evidence),
      () => accept(checked, checked.issues[0]!),
      () => store.revokeWarningAcceptance(project.id, baseline.id, acceptance.id),
      () => confirm(checked),
      () => store.load("another", baseline.id),
    ]
    for (const write of writes) await expect(write()).rejects.toThrow("Calibration Version is stale")
    // Neither the edit nor the refused writes touched the decisions of the old version.
    expect((await load(baseline.id)).warningAcceptances).toEqual([acceptance])
  })
})

describe("an accepted warning", () => {
  it("stays accepted on a page that hasn't changed, for all warnings of its rule", async () => {
    using storage = temporaryStorage()
    const { first, second, check, accept, edit, load } = await checkedDeck(storage)
    // 9 characters times 50 make 450, so the rule is also tried with a long text. In this test the
    // scope tells rules apart.
    const scope = "contrast ".repeat(50)
    const older = await check({ ...first, scope }, { ...second, scope }, { scope })
    await accept(older, older.issues[0]!)
    // The only one expected to be carried on. Its reason and note show that these are copied too.
    const kept = await accept(older, older.issues[1]!, { reason: "OTHER", note: "As the customer wants it" })
    await accept(older, older.issues[2]!)
    await edit(first)
    // Of the five, the second and third are carried: same page, same rule. The first is on the
    // edited page, the fourth falls under another rule, and the fifth is an error.
    const { evidence, issues } = await check(
      { ...first, scope },
      { ...second, scope },
      { ...second, scope },
      { ...second, scope: "margin" },
      { ...second, scope, severity: "error" },
    )
    // `slice(1, 3)` takes the issues at 1 and 2. One acceptance becomes two, each with its own ID
    // and issue, while the time and the note stay those of the original.
    const carried = issues.slice(1, 3).map(({ id: issueId }) => ({
      ...kept,
      id: carriedId(kept.id, evidence.id, issueId),
      calibrationVersionId: evidence.calibrationVersionId,
      evidenceId: evidence.id,
      issueId,
    }))
    const { warningAcceptances } = await load()
    // The length rules out extra ones, as `arrayContaining` accepts them. The order is left open,
    // because both have the same time and are sorted by ID.
    expect(warningAcceptances).toHaveLength(2)
    expect(warningAcceptances).toEqual(expect.arrayContaining(carried))
  })

  it("is carried on under an id made of the three that it joins", () => {
    // A fixed value, since the test above calls `carriedId` itself and wouldn't notice if the IDs
    // came out differently.
    expect(carriedId("a", "b", "c")).toBe("b0ee04f8-80c4-4f42-8147-9e2e7822b741")
  })

  it("is accepted once, and its revocation takes the confirmation along", async () => {
    using storage = temporaryStorage()
    const { project, store, check, accept, confirm, load, baseline } = await checkedDeck(storage)
    const checked = await check({})
    const acceptance = await accept(checked, checked.issues[0]!)
    // The second call brings a new ID, yet the first acceptance is returned.
    expect(await accept(checked, checked.issues[0]!)).toEqual(acceptance)
    await confirm(checked)
    await store.revokeWarningAcceptance(project.id, baseline.id, acceptance.id)
    expect(await load()).toMatchObject({ warningAcceptances: [{ current: false }], confirmation: { current: false } })
    // There is no current acceptance left to revoke, which is an error and not a silent success.
    const again = store.revokeWarningAcceptance(project.id, baseline.id, acceptance.id)
    await expect(again).rejects.toThrow("Warning acceptance is stale")
  })

  it("has to be a warning of the last check, as that check told it", async () => {
    using storage = temporaryStorage()
    const { first, check, accept, confirm } = await checkedDeck(storage)
    const older = await check({})
    // One warning on a page and one error. The new run also makes the older evidence stale.
    const newer = await check({ ...first }, { severity: "error" })
    const before = everythingIn(storage)
    const mismatch = "does not match the current Quality issue"
    await expect(accept(older, older.issues[0]!)).rejects.toThrow("Warning acceptance evidence is stale")
    await expect(confirm(older)).rejects.toThrow("Delivery confirmation evidence is stale")
    // In turn: an issue of another run, an error, a wrong rule and a missing page.
    await expect(accept(newer, older.issues[0]!)).rejects.toThrow(mismatch)
    await expect(accept(newer, newer.issues[1]!)).rejects.toThrow(mismatch)
    await expect(accept(newer, newer.issues[0]!, { ruleId: "margin" })).rejects.toThrow(mismatch)
    await expect(accept(newer, newer.issues[0]!, { pageId: undefined })).rejects.toThrow(mismatch)
    // The refusals left no trace, not even an outdated confirmation.
    expect(everythingIn(storage)).toEqual(before)
  })
})

describe("the history", () => {
  it("holds what counts no longer, and damaged versions", async () => {
    using storage = temporaryStorage()
    const { project, first, check, accept, confirm, edit } = await checkedDeck(storage)
    const history = new SqliteCalibrationHistoryPersistence(storage.database)
    // Has no versions, for the empty history at the end.
    const untouched = await storage.addProject()
    const older = await check({})
    await accept(older, older.issues[0]!)
    await confirm(older)
    // The second confirmation outdates the first, and both stay in the history.
    await confirm(older)
    await check()
    const version = await edit(first)
    // Done after the edit, so the damage is in a version that another one is based on.
    storage.database.exec("UPDATE calibration_versions SET manifest_digest = 'damaged' WHERE sequence = 1")
    const { versions, evidence, warningAcceptances, confirmations, proposals } = await history.load(project.id)
    expect(versions).toMatchObject([{ sequence: 1, isCurrent: false, manifestDigest: "damaged" }, version])
    expect(versions.map(({ slides }) => slides.map(({ pageIndex }) => pageIndex))).toEqual([
      [1, 2, 3],
      [1, 2, 3],
    ])
    // The second check still counts for its own version, although the edit has made a newer one:
    // `current` is kept for each version.
    expect(evidence.map(({ current }) => current)).toEqual([false, true])
    expect([warningAcceptances.length, confirmations.length, proposals]).toEqual([1, 2, []])
    // A project without records gives empty lists, not an error, and nothing of the project loaded
    // just before.
    expect(await history.load(untouched.id)).toEqual({
      versions: [],
      proposals: [],
      evidence: [],
      warningAcceptances: [],
      confirmations: [],
    })
    await expect(history.load(" ")).rejects.toThrow("Project ID is required")
  })
})
