import { assert, it } from "@effect/vitest"
import { cachePath, parse, parseRemote, validateBranch } from "./Repository.ts"

it.each([
  ["github:owner/repo", "owner/repo", "https://github.com/owner/repo.git"],
  [" owner/repo/ ", "owner/repo", "https://github.com/owner/repo.git"],
  ["https://GitHub.com/owner/repo.git", "owner/repo", "https://github.com/owner/repo.git"],
  ["git@github.com:owner/repo.git", "owner/repo", "git@github.com:owner/repo.git"],
  ["git.example/a/b/c", "git.example/a/b/c", "https://git.example/a/b/c.git"],
  ["https://me:secret@git.example:8443/a", "git.example:8443/a", "https://me:secret@git.example:8443/a"],
])("%s is %s", (text, label, remote) => {
  const found = parse(text)
  assert.deepStrictEqual([found?.label, found?.remote], [label, remote])
})

it.each([
  ...["", "one", "a/b/c", "https://git.example/", "https://git.example/a/../..", "a/..", "../a", "-a/b"],
  ...["ext::sh -c date", "ext://host/a", "ssh://-oProxyCommand=date/a", "git@-host:a/b", "host.example/-a", "a b/c"],
])("%j is no repository", (text) => {
  assert.throws(() => parseRemote(text), "must be a git URL")
})

it("a repository of this machine is known and refused", () => {
  assert.strictEqual(parse("file:///srv/tools.git")?.repo, "tools")
  assert.throws(() => parseRemote("file:///srv/tools.git"), "not supported")
})

it("a checkout's folder depends on the repository and its branch, and never lies in another one", () => {
  const at = (text: string, branch?: string) => cachePath("/repos", parseRemote(text), branch)
  assert.strictEqual(at("owner/repo"), at("git@github.com:owner/repo.git"))
  const all = [at("owner/repo"), at("owner/repo", "main"), at("git.example/a/b"), at("git.example/a/b/c")]
  assert.strictEqual(new Set(all).size, 4)
  for (const path of all) assert.match(path, /^\/repos\/[^/]+$/)
})

it.each(["-f", "a..b", "a b", "a:b", "a/", "/a", "a.lock", ".a", "a/.b", "@", "a@{1}", "", "a\\b", "a~1"])(
  "%j is no branch",
  (name) => assert.throws(() => validateBranch(name)),
)

it.each(["main", "feature/über-1", "v1.2", "a@b"])("%j is a branch", (name) => validateBranch(name))
