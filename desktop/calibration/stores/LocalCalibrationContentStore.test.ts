/*
 * Runs the content store against real files in a temporary project and checks what lies on disk
 * afterwards. Most refusals are provoked by editing, linking or removing files behind the store's
 * back. Where a call must leave no trace, `everythingIn` is compared before and after it. The
 * checkpoint tests share a written draft, and the restore tests share a helper that pairs a text
 * with its own digest.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { describe, expect, it } from "vitest"
import { sha256 } from "../../files/sha256.ts"
import { everythingIn } from "../../storage/testing/exampleRecords.ts"
import { temporaryFiles, temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { calibratedProject } from "./testing/calibratedProject.ts"
import { failingRename } from "./testing/failingRename.ts"

const draft = "<svg>draft</svg>"
const later = "<svg>later</svg>"

/** A deck of three pages, with `at` for the paths of its files. */
const deck = async (storage: ReturnType<typeof temporaryStorage>) => {
  // The paths of pages and results are relative to the project folder, so `at` and `read` join
  // them to it.
  const { project, content, pages } = await calibratedProject(storage)
  const at = (path: string) => join(project.projectPath, path)
  const read = (path: string) => readFileSync(at(path), "utf8")
  return { projectPath: project.projectPath, content, pages, at, read }
}

describe("a blob", () => {
  it("is written once and read by its digest", async () => {
    using storage = temporaryStorage()
    const { projectPath, content, at } = await deck(storage)
    const digest = sha256(draft)
    const relativePath = `.vantelo/calibration/blobs/${digest}.svg`
    expect(await content.writeBlob(projectPath, digest, draft)).toEqual({ digest, relativePath })
    // The second call finds the file with the same text and has to give the same answer.
    expect(await content.writeBlob(projectPath, digest, draft)).toEqual({ digest, relativePath })
    expect(await content.readBlob(projectPath, digest)).toBe(draft)

    // Changes the file while its name still carries the old digest. Reading has to notice, and
    // writing must not silently replace the foreign text.
    writeFileSync(at(relativePath), later)
    await expect(content.readBlob(projectPath, digest)).rejects.toThrow("changed unexpectedly")
    await expect(content.writeBlob(projectPath, digest, draft)).rejects.toThrow("conflicts with existing data")
  })

  // Both cases are beginnings of the right text, empty and `<svg>dr`, as an interrupted write
  // leaves them. Unlike the foreign text above they are completed, not reported as a conflict.
  it.each(["", draft.slice(0, 7)])("of which only %j was written is completed", async (beginning) => {
    using storage = temporaryStorage()
    const { projectPath, content, at } = await deck(storage)
    const digest = sha256(draft)
    writeFileSync(at(`.vantelo/calibration/blobs/${digest}.svg`), beginning)
    await content.writeBlob(projectPath, digest, draft)
    expect(await content.readBlob(projectPath, digest)).toBe(draft)
  })

  it("has to be what its digest says, and a text of at most 10 MiB", async () => {
    using storage = temporaryStorage()
    const { projectPath, content } = await deck(storage)
    const write = (svg: string, digest = sha256(svg)) => content.writeBlob(projectPath, digest, svg)
    await expect(write(draft, sha256(later))).rejects.toThrow("Calibration blob digest is invalid")
    // The digest is the file's name, so just one spelling of it is accepted.
    await expect(write(draft, sha256(draft).toUpperCase())).rejects.toThrow("Calibration blob digest is invalid")
    // A digest that is really a path has to fail before it is joined to the folder of the blobs.
    await expect(content.readBlob(projectPath, "../drafts/x")).rejects.toThrow("Calibration blob digest is invalid")
    await expect(write(" \n")).rejects.toThrow("Calibration SVG is invalid")
    // Characters of two bytes each.
    const largest = "é".repeat(5 * 2 ** 20)
    // `largest` has 5,242,880 characters and 10,485,760 bytes, exactly 10 MiB. One more letter
    // exceeds the limit, though a limit counted in characters would let it pass.
    await expect(write(`${largest}x`)).rejects.toThrow("Calibration SVG is invalid")
    await write(largest)
    expect(await content.readBlob(projectPath, sha256(largest))).toHaveLength(largest.length)
  })
})

describe("a draft", () => {
  it("is replaced by each save and read as the one that is expected", async () => {
    using storage = temporaryStorage()
    const { projectPath, content, pages } = await deck(storage)
    const [{ slideId }] = pages
    await content.writeDraft(projectPath, slideId, draft)
    const stored = await content.writeDraft(projectPath, slideId, later)
    // The path is made from the slide and not from the digest, so a slide has one draft file and
    // the second save takes the place of the first.
    expect(stored).toEqual({ digest: sha256(later), relativePath: `.vantelo/calibration/drafts/${slideId}.svg` })
    expect(await content.readDraft(projectPath, slideId, stored.digest)).toBe(later)
    // The first text is gone by now. A reader that still expects its digest gets an error, not the
    // newer draft.
    await expect(content.readDraft(projectPath, slideId, sha256(draft))).rejects.toThrow("changed unexpectedly")
    await expect(content.writeDraft(projectPath, "../escape", draft)).rejects.toThrow("Slide ID is invalid")
    // No prepared file may stay behind once a draft is in place or was refused.
    expect(temporaryFiles(projectPath)).toEqual([])
  })
})

describe("folders", () => {
  it("that lead out of the project are refused", async () => {
    using storage = temporaryStorage()
    const { projectPath, content, pages, at } = await deck(storage)
    const outside = join(storage.path, "outside")
    mkdirSync(outside)
    rmSync(at(".vantelo"), { recursive: true })
    // The link has the name of the expected folder but leads to one beside the project, so a check
    // of the path's text alone would not notice.
    symlinkSync(outside, at(".vantelo"))
    await expect(content.writeDraft(projectPath, pages[0].slideId, draft)).rejects.toThrow("escapes its parent")
    await expect(content.readBlob(projectPath, sha256(draft))).rejects.toThrow("escapes its parent")
    // The refusal has to come before any folder is created through the link.
    expect(existsSync(join(outside, "calibration"))).toBe(false)
  })
})

describe("a checkpoint", () => {
  const prepare = async (storage: ReturnType<typeof temporaryStorage>) => {
    const given = await deck(storage)
    const { projectPath, pages, content } = given
    const [{ slideId, sourcePath, contentDigest, svg }] = pages
    const { digest } = await content.writeDraft(projectPath, slideId, draft)
    // Describes a checkpoint that is valid as it stands; the tests below change one field or one
    // file at a time.
    const checkpoint = {
      projectPath,
      slideId,
      sourcePath,
      expectedBaseDigest: contentDigest,
      draftDigest: digest,
      revisionVersion: 7,
    }
    return { ...given, checkpoint, page: svg }
  }

  it("puts the draft in the page's place and keeps both texts, also when it is repeated", async () => {
    using storage = temporaryStorage()
    const { content, checkpoint, page, read } = await prepare(storage)
    const done = await content.checkpointDraft(checkpoint)
    expect(done).toEqual({
      beforePath: `revisions/slides/${checkpoint.slideId}/0007-before.svg`,
      afterPath: `revisions/slides/${checkpoint.slideId}/0007-after.svg`,
      beforeDigest: sha256(page),
      afterDigest: sha256(draft),
    })
    expect([read(done.beforePath), read(done.afterPath), read(checkpoint.sourcePath)]).toEqual([page, draft, draft])
    const after = everythingIn(storage)
    // The page holds the draft by now, so the repeated call only checks the two revision files and
    // writes nothing.
    expect(await content.checkpointDraft(checkpoint)).toEqual(done)
    expect(everythingIn(storage)).toEqual(after)
  })

  it("takes the number of one that was interrupted before a newer draft", async () => {
    using storage = temporaryStorage()
    const { content, checkpoint, page, read, at } = await prepare(storage)
    await content.checkpointDraft(checkpoint)
    // Restores the state of a checkpoint that stopped before its last step: both revision files
    // are there, but the page is still the old one.
    writeFileSync(at(checkpoint.sourcePath), page)
    const { digest } = await content.writeDraft(checkpoint.projectPath, checkpoint.slideId, later)
    // The number stays 7, so the earlier `0007-after.svg` has to give way to the newer draft.
    const { beforePath, afterPath } = await content.checkpointDraft({ ...checkpoint, draftDigest: digest })
    expect([read(beforePath), read(afterPath), read(checkpoint.sourcePath)]).toEqual([page, later, later])
  })

  it("is refused when the page or its revision isn't what it should be", async () => {
    using storage = temporaryStorage()
    const { content, checkpoint, at } = await prepare(storage)
    // The page now matches neither the base nor the draft, so replacing it would lose a text that
    // nobody expected there.
    writeFileSync(at(checkpoint.sourcePath), later)
    const before = everythingIn(storage)
    await expect(content.checkpointDraft(checkpoint)).rejects.toThrow("source changed unexpectedly")
    expect(everythingIn(storage)).toEqual(before)
    // One above the largest number allowed, 9999. It is refused before the page is looked at.
    await expect(content.checkpointDraft({ ...checkpoint, revisionVersion: 10_000 })).rejects.toThrow(
      "Revision version",
    )

    // With the draft already in the page's place the checkpoint looks finished, but without its
    // revision files it must not be reported as done.
    writeFileSync(at(checkpoint.sourcePath), draft)
    const revisions = at(`revisions/slides/${checkpoint.slideId}`)
    await expect(content.checkpointDraft(checkpoint)).rejects.toThrow("artifacts are incomplete")
    // Files with the right names are not enough; their texts have to match the digests.
    for (const name of ["0007-before.svg", "0007-after.svg"]) writeFileSync(join(revisions, name), later)
    await expect(content.checkpointDraft(checkpoint)).rejects.toThrow("artifacts are incomplete")
  })

  it.each([
    ["Calibration source path is invalid", "/etc/hosts"],
    ["Calibration source path is invalid", "svg_output\\page.svg"],
    ["Calibration source path escapes its allowed directory", "svg_output/sub/page.svg"],
    ["Calibration source path escapes its allowed directory", "project.json"],
    ["Calibration source must be a regular project file", "svg_output/link.svg"],
    ["ENOENT", "svg_output/missing.svg"],
  ])("is refused with %j for the page %j", async (failure, sourcePath) => {
    using storage = temporaryStorage()
    const { content, checkpoint, at } = await prepare(storage)
    mkdirSync(at("svg_output/sub"))
    // This file and the link's target both exist, so those cases are refused for where or what
    // they are and not because nothing is there.
    writeFileSync(at("svg_output/sub/page.svg"), draft)
    symlinkSync(at(checkpoint.sourcePath), at("svg_output/link.svg"))
    await expect(content.checkpointDraft({ ...checkpoint, sourcePath })).rejects.toThrow(failure)
  })
})

describe("restoring a version", () => {
  // The digest is that of the text to be put in place, as the store requires.
  const restoreOf = ({ sourcePath }: { readonly sourcePath: string }, svg: string) => ({
    sourcePath,
    svg,
    expectedDigest: sha256(svg),
  })

  it("replaces the pages that differ", async () => {
    using storage = temporaryStorage()
    const { projectPath, content, pages, read } = await deck(storage)
    // The first page gets the text it already has, the other two get new ones, so the list covers
    // both a page that is skipped and pages that are replaced.
    const texts = [pages[0].svg, draft, later]
    await content.restoreVersion({ projectPath, pages: pages.map((page, index) => restoreOf(page, texts[index]!)) })
    expect(pages.map(({ sourcePath }) => read(sourcePath))).toEqual(texts)
    await content.restorePage(projectPath, pages[1].sourcePath, sha256(later), later)
    expect(read(pages[1].sourcePath)).toBe(later)
    expect(temporaryFiles(projectPath)).toEqual([])
  })

  it("puts the first pages back when a later one can't be replaced", async () => {
    using storage = temporaryStorage()
    const { projectPath, content, pages } = await deck(storage)
    const before = everythingIn(storage)
    // Only the third page fails, so two pages have already been replaced and must get their
    // earlier texts back.
    using _ = failingRename(pages[2].sourcePath)
    const restore = content.restoreVersion({ projectPath, pages: pages.map((page) => restoreOf(page, draft)) })
    await expect(restore).rejects.toThrow("held")
    expect(everythingIn(storage)).toEqual(before)
  })

  it("changes nothing when one page is refused", async () => {
    using storage = temporaryStorage()
    const { projectPath, content, pages } = await deck(storage)
    const before = everythingIn(storage)
    // Here the digest doesn't belong to the text, while `missing` is consistent but names a page
    // that isn't on disk.
    const wrong = { ...restoreOf(pages[2], later), expectedDigest: sha256(draft) }
    const missing = restoreOf({ sourcePath: "svg_output/99_content.svg" }, draft)
    for (const last of [wrong, missing]) {
      // The valid page comes first, so it would be changed if pages were replaced before all of
      // them had been checked.
      const restore = content.restoreVersion({ projectPath, pages: [restoreOf(pages[0], draft), last] })
      await expect(restore).rejects.toThrow()
    }
    expect(everythingIn(storage)).toEqual(before)
  })
})
