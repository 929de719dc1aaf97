import { assert, describe, it } from "vitest"
import * as Hash from "../foundation/lock/Hash.ts"
import { remoteIdentifier } from "./remoteIdentifier.ts"

const idOf = (remote: string) => Hash.fast(`git-remote:${remote}`)

describe("the identifier of a remote", () => {
  it.each([
    ["https://example.com/team/app.git", "example.com/team/app"],
    ["https://user:secret@Example.com:8443/team/app/", "example.com/team/app"],
    ["ssh://git@EXAMPLE.com:2222/team/app.git/", "example.com/team/app"],
    ["git@example.com:team/app.git", "example.com/team/app"],
    [" git@example.com:/team/app\n", "example.com/team/app"],
    ["https://example.com/Team/App", "example.com/Team/App"],
  ])("%s is %s", (address, remote) => {
    assert.strictEqual(remoteIdentifier(address), idOf(remote))
  })

  it.each([
    "",
    "/srv/app.git",
    "../app",
    "file:///srv/app.git",
    "https://example.com/",
    "example.com:team/app",
    "C:\\app",
  ])("there is none for %j", (address) => assert.isUndefined(remoteIdentifier(address)))
})
