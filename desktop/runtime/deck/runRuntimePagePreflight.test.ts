/*
 * Runs the page preflight with a script in place of the checker, which writes whatever issues,
 * summary and exit code a test hands it. So sound reports, reports that contradict themselves and
 * breakdowns can be made at will, without the real rules for pages. Several tests also list
 * svg_output afterwards, since the candidate and its report must be gone whatever the outcome.
 */
import { readdirSync } from "node:fs"
import { join } from "node:path"
import { expect, it } from "vitest"
import { projectWithPack } from "../testing/projectWithPack.ts"
import { runRuntimePagePreflight } from "./runRuntimePagePreflight.ts"

/** A checker that reports these issues about the page that it is given. */
const checker = (blocking: readonly object[], introduced: readonly object[], summary: object, exitCode: number) => ({
  "svg_quality_checker.py": `
import json, sys
page, report = sys.argv[1], sys.argv[sys.argv.index("--json-output") + 1]
issues = json.loads(${JSON.stringify(JSON.stringify({ blocking, introduced }))})
categories = {name: {"count": len(found), "issues": found} for name, found in issues.items()}
json.dump({"target": page, "summary": ${JSON.stringify(summary)}, "categories": categories}, open(report, "w"))
sys.exit(${exitCode})`,
})

/**
 * The project already has a page of its own, which the check must leave in place.
 */
const open = (...reported: Parameters<typeof checker>) =>
  projectWithPack(checker(...reported), { "svg_output/01_cover.svg": "<svg/>" })

const page = { svg: "<svg/>", canvasFormat: "ppt169" }
/**
 * Without a file the field is left out altogether, as the summary counts such issues one by one.
 */
const issue = (message: string, file?: string) => ({ message, ...(file && { file }) })

it("a page passes without errors, also those of its template, and leaves nothing behind", async () => {
  // A warning goes with exit code 0, so the page still passes.
  using project = open([], [issue("small text", "a.svg")], { errors: 0, warnings: 1 }, 0)
  const issues = [{ severity: "warning", file: "a.svg", message: "small text" }]
  const found = { passed: true, issues, unreadable: [] }
  expect(await runRuntimePagePreflight({ ...project.task, ...page })).toEqual(found)
  const foreign = { severity: "error", scope: "template-color", message: "Other colours" } as const
  const checked = await runRuntimePagePreflight({
    ...project.task,
    ...page,
    // This check runs beside the checker, whose exit code knows nothing of it. Its error alone has
    // to turn passed to false, and its issues come after the checker's.
    checkTemplateFidelity: async () => [foreign],
  })
  expect(checked).toEqual({ ...found, passed: false, issues: [...issues, foreign] })
  expect(readdirSync(join(project.path, "svg_output"))).toEqual(["01_cover.svg"])
})

it("errors are answered, and a report that contradicts itself is refused", async () => {
  // The summary says 2 for three issues, because the two on a.svg count as one page. All three are
  // still answered.
  using project = open(
    [issue("one", "a.svg"), issue("two", "a.svg"), issue("three")],
    [],
    { errors: 2, warnings: 0 },
    1,
  )
  expect(await runRuntimePagePreflight({ ...project.task, ...page })).toMatchObject({
    passed: false,
    issues: [{}, {}, {}],
  })
  // One error is listed, but the summary says 0 and the exit code reports success.
  using wrong = open([issue("one", "a.svg")], [], { errors: 0, warnings: 0 }, 0)
  await expect(runRuntimePagePreflight({ ...wrong.task, ...page })).rejects.toMatchObject({
    code: "QUALITY_CHECK_INVALID_REPORT",
  })
  expect(readdirSync(join(wrong.path, "svg_output"))).toEqual(["01_cover.svg"])
})

it("a checker that breaks down is no verdict, and a cancelled one says so", async () => {
  // The summary has no counts either, yet the code is that of a failed check: the exit code is
  // judged before the report is read.
  using project = open([], [], {}, 2)
  await expect(runRuntimePagePreflight({ ...project.task, ...page })).rejects.toMatchObject({
    code: "QUALITY_CHECK_FAILED",
  })
  // The signal is aborted before the call. The error has to arrive under its own name and not
  // wrapped as an invalid report.
  const signal = AbortSignal.abort()
  await expect(runRuntimePagePreflight({ ...project.task, ...page, signal })).rejects.toMatchObject({
    name: "AbortError",
  })
})
