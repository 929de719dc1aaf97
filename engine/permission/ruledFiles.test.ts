/*
 * Checks that a rule for a file decides alike whether the rule and the tool name the file from the
 * root on or by its whole path. A table of files and patterns runs through `evaluateIn` of both
 * generations, which share one matcher. Links need real files, so that test builds a temporary
 * folder, while the last one shows that commands are not treated as paths.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { describe, expect, it, onTestFinished } from "vitest"
import { evaluateIn } from "./PermissionRule.ts"
import * as PermissionV2 from "./next/PermissionV2.ts"

/**
 * Relative names in the table start here: `../other/key` is `/home/ada/work/other/key`, which is
 * why both spellings appear as files.
 */
const root = "/home/ada/work/project"

/** Each file with patterns that mean it, and with others that don't. */
const files: Readonly<Record<string, readonly [patterns: ReadonlyArray<string>, others: ReadonlyArray<string>]>> = {
  "secret/key": [
    ["secret/*", "./secret/*", "secret\\*", "*/secret/*", "**/secret/*", "*key", `${root}/secret/*`, `${root}/*`],
    ["*/key/*", "/secret/*", "../secret/*", `${root}/secret`, "/home/ada/private/*", "secret/"],
  ],
  "a/secret/key": [
    ["a/*", "*/secret/*", "**/secret/*", "/home/*/secret/*"],
    ["secret/*", "./secret/*", `${root}/secret/*`],
  ],
  "../other/key": [
    ["../other/*", "./../other/*", "/home/ada/work/other/*", "/home/*", "*/key"],
    ["other/*", "./other/*"],
  ],
  "/home/ada/work/other/key": [
    ["../other/*", "/home/ada/work/other/*", "*/other/*"],
    ["other/*", `${root}/*`],
  ],
  "Anna\u2019s fu\u0308r\u202f1/a": [["Anna's für 1/*"], ["Annas fur 1/*"]],
  "mcp:docs:key": [
    ["*", "mcp:docs:*"],
    ["/*", `${root}/*`, "./*"],
  ],
}

describe("a rule for files holds however it names them, in both generations", () => {
  const cases = Object.entries(files).flatMap(([file, [patterns, others]]) => [
    ...patterns.map((pattern) => [pattern, file, true] as const),
    ...others.map((pattern) => [pattern, file, false] as const),
  ])
  it.each(cases)("%s means %s: %s", (pattern, file, isMeant) => {
    // Without any match the answer would be "ask", so "allow" shows that the general rule applied
    // and the tested pattern did not.
    const expected = isMeant ? "deny" : "allow"
    for (const action of ["read", "edit"]) {
      // The denial must stand last, or the general rule would decide every case.
      const rules = [
        { permission: "*", pattern: "*", action: "allow" },
        { permission: action, pattern, action: "deny" },
      ] as const
      expect(evaluateIn(root, action, file, rules).action).toBe(expected)
      // The newer generation gets the same rules under its own field names: what was `action` is
      // now `effect`, and `action` holds the permission.
      const newer = rules.map((rule) => ({ action: rule.permission, resource: rule.pattern, effect: rule.action }))
      expect(PermissionV2.evaluateIn(root, action, file, newer).effect).toBe(expected)
    }
  })

  it("a rule that names a link holds for the place where it leads", () => {
    // The temporary folder may itself lie behind a link, as on a Mac. Its real path leaves the two
    // links made below as the only ones in play.
    const folder = realpathSync(mkdtempSync(join(tmpdir(), "ruled-")))
    // Registered before the folder is filled, so it is removed even if a later step fails.
    onTestFinished(() => rmSync(folder, { recursive: true }))
    mkdirSync(join(folder, "private"))
    writeFileSync(join(folder, "private", "key"), "")
    symlinkSync("private", join(folder, "link"))
    symlinkSync("private/key", join(folder, "key"))
    // There is a single rule and no general one, so a pattern that doesn't match ends in "ask".
    const actionOf = (pattern: string, file: string) =>
      evaluateIn(root, "read", join(folder, file), [
        { permission: "read", pattern: join(folder, pattern), action: "deny" },
      ]).action
    for (const pattern of ["link/*", "link/k*", "key", "*/key"]) expect(actionOf(pattern, "private/key")).toBe("deny")
    expect(actionOf("link/*", "other/key")).toBe("ask")
  })

  it("commands are compared as they are written", () => {
    const rules = [{ permission: "bash", pattern: "/bin/rm *", action: "deny" }] as const
    expect(evaluateIn(root, "bash", "/bin/rm ../a", rules).action).toBe("deny")
    // Taken as a path from `/bin`, `rm a` would become `/bin/rm a` and match the rule, so "ask"
    // proves that the text was left alone.
    expect(evaluateIn("/bin", "bash", "rm a", rules).action).toBe("ask")
  })
})
