import { Effect, Layer } from "effect"
import { expect, it } from "vitest"
import * as Account from "../../../auth/Account.ts"
import * as AccountRepo from "../../../auth/account/AccountRepo.ts"
import { makeGlobalNode } from "../../../foundation/service/Node.ts"
import { openServer } from "../../testing/openServer.ts"

/** Two accounts whose server names their organisations; which one is active stands in the database. */
const signedIn = makeGlobalNode({
  service: Account.Service,
  layer: Layer.effect(
    Account.Service,
    Effect.gen(function* () {
      const accounts = yield* AccountRepo.Service
      const tokens = { accessToken: "secret", refreshToken: "secret", expiry: undefined }
      for (const id of ["one", "two"]) {
        const account = { ...tokens, id, email: `${id}@example.com`, url: "https://a.example", orgID: "first" }
        yield* Effect.orDie(accounts.persistAccount(account as never))
      }
      const orgs = ["first", "second"].map((id) => ({ id: Account.OrgID.make(id), name: id }))
      return Account.Service.of({
        ...accounts,
        token: () => Effect.undefined,
        config: () => Effect.succeed({ provider: { ours: {} } }),
        orgsByAccount: () => Effect.map(accounts.list(), (all) => all.map((account) => ({ account, orgs }))),
      } as unknown as Account.Interface)
    }),
  ),
  deps: [AccountRepo.node],
})

it("a client sees the organisations of all accounts, and changes to another", async () => {
  await using engine = await openServer([], { replacements: [[Account.node, signedIn]] })
  const ask = (request: string, body?: object) => engine.ask(engine.folder({}, "a"), request, body)
  const active = async () =>
    (await ask("GET /experimental/console/orgs")).body.orgs
      .filter((org: { active: boolean }) => org.active)
      .map((org: { accountEmail: string; orgName: string }) => [org.accountEmail, org.orgName])
  expect((await ask("GET /experimental/console")).body).toEqual({
    consoleManagedProviders: ["ours"],
    switchableOrgCount: 4,
  })
  expect(await active()).toEqual([["two@example.com", "first"]])
  const chosen = { accountID: "one", orgID: "second" }
  expect((await ask("POST /experimental/console/switch", chosen)).body).toBe(true)
  expect(await active()).toEqual([["one@example.com", "second"]])
  expect((await ask("POST /experimental/console/switch", { ...chosen, accountID: "gone" })).status).toBe(400)
})
