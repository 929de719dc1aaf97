import { expect, it } from "vitest"
import {
  dazUrezidProjectRefSchema,
  vanteloRuntimeSelfTestResponseSchema,
  vanteloRuntimeStatusSchema,
} from "./runtimeStatus.ts"
import { changed, issuesOf } from "./testing/issuesOf.ts"
import { someTime } from "./testing/samples.ts"

const python = { component: "python", state: "ready", version: "3.13.1" }
const status = {
  state: "ready",
  components: [python, { component: "daz-urezid", state: "ready" }],
  canRetry: false,
  restartRequired: false,
  checkedAt: someTime,
}

it.each([
  [{}, []],
  [{ components: [python] }, ["components"]],
  [{ components: [python, python, python] }, ["components"]],
  [{ "components.0.version": "", checkedAt: "2026-01-31T09:30:00+00:00" }, ["components.0.version", "checkedAt"]],
])("a runtime status tells of both components: %j", (changes, issues) => {
  expect(issuesOf(vanteloRuntimeStatusSchema, changed(status, changes))).toEqual(issues)
})

it("a self-test has run at least one check", () => {
  const answer = {
    schemaVersion: 1,
    ok: true,
    data: { runtime: status, checks: [{ check: "python", state: "passed" }] },
  }
  expect(issuesOf(vanteloRuntimeSelfTestResponseSchema, answer)).toEqual([])
  expect(issuesOf(vanteloRuntimeSelfTestResponseSchema, changed(answer, { "data.checks": [] }))).toEqual([
    "data.checks",
  ])
})

it("a project names the version of the skill pack that it stays with", () => {
  const project = { id: "p", projectPath: "/home/ada/plan", dazUrezidVersion: "6.4.0" }
  expect(dazUrezidProjectRefSchema.parse({ ...project, name: "Plan" })).toEqual(project)
  expect(issuesOf(dazUrezidProjectRefSchema, { ...project, dazUrezidVersion: " " })).toEqual(["dazUrezidVersion"])
})
