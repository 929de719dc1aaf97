/** A git repository in a folder of its own, for tests. Both go with the scope. */
import { Effect } from "effect"
import { execFileSync } from "node:child_process"
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"

const env = {
  ...process.env,
  ...{ GIT_AUTHOR_NAME: "Somebody", GIT_AUTHOR_EMAIL: "somebody@example.com" },
  ...{ GIT_COMMITTER_NAME: "Somebody", GIT_COMMITTER_EMAIL: "somebody@example.com" },
}

type Contents = Readonly<Record<string, string | Uint8Array>>

const filesIn = (root: string, folder: string): ReadonlyArray<readonly [name: string, content: string]> =>
  readdirSync(join(root, folder), { withFileTypes: true }).flatMap((entry) => {
    const name = join(folder, entry.name)
    if (entry.name === ".git") return []
    if (entry.isDirectory()) return filesIn(root, name)
    const file = join(root, name)
    return [[name, entry.isSymbolicLink() ? `-> ${readlinkSync(file)}` : readFileSync(file, "latin1")]]
  })

/** A working tree that is there already, such as a linked one. */
export const at = (root: string) => {
  const path = (name: string) => join(root, name)
  const git = (...args: ReadonlyArray<string>) =>
    execFileSync("git", args, { cwd: root, env, stdio: "pipe" }).toString("utf8")
  const write = (contents: Contents) => {
    for (const [name, content] of Object.entries(contents)) {
      mkdirSync(dirname(path(name)), { recursive: true })
      writeFileSync(path(name), content)
    }
  }
  return {
    root,
    path,
    git,
    write,
    read: (name: string) => readFileSync(path(name), "utf8"),
    commit: (contents: Contents) => {
      write(contents)
      git("add", "--all", "--force")
      // A project is known by its first commit, so two repositories made within one second must differ in it.
      git("-c", "maintenance.auto=false", "commit", "--quiet", "--allow-empty", "--message", `Work in ${root}`)
    },
    /** Every file and link outside git's own directory, byte for byte. */
    files: () => Object.fromEntries(filesIn(root, "").toSorted(([a], [b]) => (a < b ? -1 : 1))),
  }
}
export type TestRepository = ReturnType<typeof at>

export const temporaryFolder = Effect.acquireRelease(
  Effect.sync(() => realpathSync(mkdtempSync(join(tmpdir(), "repository-")))),
  (folder) => Effect.sync(() => rmSync(folder, { recursive: true, force: true, maxRetries: 3 })),
)

export const make = (committed?: Contents) =>
  Effect.map(temporaryFolder, (folder) => {
    const repository = at(join(folder, "work"))
    mkdirSync(repository.root)
    repository.git("init", "--quiet", "--initial-branch=main")
    if (committed) repository.commit(committed)
    return repository
  })
