import {
  chmodSync,
  chownSync,
  lchownSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { expect, it, onTestFinished } from "vitest"
import { isTrustedIn } from "./isTrustedIn.ts"

const somebodyElse = 12345
const colleague = 12346

it.skipIf(process.getuid?.() !== 0)(
  "a project obeys the user, its owner and the machine's, but nobody else above it",
  () => {
    const shared = realpathSync(mkdtempSync(join(tmpdir(), "shared-")))
    onTestFinished(() => rmSync(shared, { recursive: true }))
    const write = (path: string, owner: number) => {
      writeFileSync(join(shared, path), "")
      chownSync(join(shared, path), owner, owner)
    }
    const project = join(shared, "project")
    mkdirSync(project)
    chownSync(project, colleague, colleague)
    write("ours", 0)
    write("owner's", colleague)
    write("foreign", somebodyElse)
    write("project/foreign", somebodyElse)
    symlinkSync("ours", join(shared, "foreign link"))
    lchownSync(join(shared, "foreign link"), somebodyElse, somebodyElse)
    const trustedIn = (directory: string, worktree: string) =>
      ["ours", "owner's", "foreign", "foreign link", "project/foreign"].filter((path) =>
        isTrustedIn({ directory, worktree })(join(shared, path)),
      )
    expect(trustedIn(project, "/")).toEqual(["ours", "owner's", "project/foreign"])
    expect(trustedIn(project, shared)).toContain("foreign")
    // Whoever opens a folder trusts what is in it, unless everybody may put files there.
    expect(trustedIn(shared, "/")).toContain("foreign")
    chmodSync(shared, 0o1777)
    expect(trustedIn(shared, "/")).toEqual(["ours"])
  },
)
