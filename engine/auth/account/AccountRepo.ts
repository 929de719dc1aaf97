/** The accounts that somebody has signed in to on this machine, and the one in use. */
import { Context, Effect, Layer, Schema } from "effect"
import * as Database from "../../foundation/database/Database.ts"
import { asc, eq } from "../../foundation/database/drizzle.ts"
import { AccountStateTable, AccountTable } from "../../foundation/database/tables/account.ts"
import { conceal } from "../../foundation/log/secrets.ts"
import { makeGlobalNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import { AccountRepoError, Info, normalizeServer } from "./records.ts"

/**
 * Carries every column of the table, both tokens included; `infoOf` is what narrows it to the
 * fields that may be shown.
 */
export type Row = typeof AccountTable.$inferSelect

interface Tokens {
  readonly accessToken: string
  readonly refreshToken: string
  /** In milliseconds since 1970. */
  readonly expiry: number | undefined
}

export interface Interface {
  readonly active: () => Effect.Effect<Info | undefined, AccountRepoError>
  readonly list: () => Effect.Effect<ReadonlyArray<Info>, AccountRepoError>
  /** With its tokens. */
  readonly getRow: (accountID: string) => Effect.Effect<Row | undefined, AccountRepoError>
  readonly use: (accountID: string, orgID: string | undefined) => Effect.Effect<void, AccountRepoError>
  readonly persistToken: (input: Tokens & { readonly accountID: string }) => Effect.Effect<void, AccountRepoError>
  /** The account is the active one from then on. */
  readonly persistAccount: (
    input: Tokens & {
      readonly id: string
      readonly email: string
      readonly url: string
      readonly orgID: string | undefined
    },
  ) => Effect.Effect<void, AccountRepoError>
  readonly remove: (accountID: string) => Effect.Effect<void, AccountRepoError>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/AccountRepo") {}

/**
 * Brands the ids and checks the fields, so a row passes through it before it leaves as an `Info`.
 */
const decode = Schema.decodeUnknownEffect(Info)

/**
 * The organisation isn't on the account's row: `active` passes it in from the state, and `list`
 * leaves it null for each account. A row that doesn't decode ends as a defect, which `orFail`
 * doesn't turn into an `AccountRepoError`.
 */
const infoOf = ({ id, email, url }: Row, active_org_id: string | null = null) =>
  Effect.orDie(decode({ id, email, url, active_org_id }))

/**
 * Whoever reads a row through `find` has its tokens handed to `conceal` first. A missing row
 * passes through as undefined.
 */
const withoutSecrets = <A extends Row | undefined>(row: A): A => {
  for (const token of [row?.access_token, row?.refresh_token]) conceal(token)
  return row
}

/**
 * Given as the last argument of `Effect.fn`, so it wraps a method's whole effect, and callers see
 * one error type with the database's own error as its cause.
 */
const orFail = <A, E, R>(work: Effect.Effect<A, E, R>) =>
  Effect.mapError(work, (cause) => new AccountRepoError({ message: "Database operation failed", cause }))

/**
 * An absent expiry is written as null, not left undefined, because drizzle skips undefined values
 * in an update and the old token's expiry would stay beside the new token.
 */
const columnsOf = ({ accessToken, refreshToken, expiry }: Tokens) => {
  for (const token of [accessToken, refreshToken]) conceal(token)
  return { access_token: accessToken, refresh_token: refreshToken, token_expiry: expiry ?? null }
}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const { db } = yield* Database.Service

    const find = Effect.fnUntraced(function* (accountID: string) {
      const [row] = yield* db.select().from(AccountTable).where(eq(AccountTable.id, accountID))
      return withoutSecrets(row)
    })

    // The state is a single row with id 1: the first choice inserts it, later ones overwrite it. A
    // missing organisation becomes null, so the previous account's organisation never lingers. The
    // handle is a parameter so that `persistAccount` can run this inside its transaction.
    const select = (tx: Pick<typeof db, "insert">, accountID: string, orgID: string | undefined) => {
      const state = { active_account_id: accountID, active_org_id: orgID ?? null }
      return tx
        .insert(AccountStateTable)
        .values({ id: 1, ...state })
        .onConflictDoUpdate({ target: AccountStateTable.id, set: state })
    }

    return Service.of({
      active: Effect.fn("AccountRepo.active")(function* () {
        const [state] = yield* db.select().from(AccountStateTable).where(eq(AccountStateTable.id, 1))
        // Undefined comes back when nothing was ever chosen, when the choice was cleared, and when
        // the chosen id has no account row.
        const row = state?.active_account_id ? yield* find(state.active_account_id) : undefined
        return row && (yield* infoOf(row, state?.active_org_id))
      }, orFail),
      list: Effect.fn("AccountRepo.list")(function* () {
        const rows = yield* db.select().from(AccountTable).orderBy(asc(AccountTable.time_created))
        return yield* Effect.forEach(rows, (row) => infoOf(row))
      }, orFail),
      getRow: Effect.fn("AccountRepo.getRow")(find, orFail),
      use: Effect.fn("AccountRepo.use")(function* (accountID, orgID) {
        yield* select(db, accountID, orgID)
      }, orFail),
      persistToken: Effect.fn("AccountRepo.persistToken")(function* ({ accountID, ...tokens }) {
        // Touches the tokens alone, so the active account stays as it was. An id without a row
        // changes nothing and doesn't fail.
        yield* db.update(AccountTable).set(columnsOf(tokens)).where(eq(AccountTable.id, accountID))
      }, orFail),
      persistAccount: Effect.fn("AccountRepo.persistAccount")(function* ({ id, email, url, orgID, ...tokens }) {
        // An address that can't be parsed throws here, before the transaction opens, so nothing is
        // written.
        const columns = { email, url: normalizeServer(url), ...columnsOf(tokens) }
        // Account and choice are committed together or not at all. With "immediate", SQLite takes
        // the write lock at the start and not at the first write.
        yield* db.transaction(
          Effect.fnUntraced(function* (tx) {
            // Signing in again to a known id refreshes its row. `time_created` isn't among the
            // updated columns, so the account keeps its place in `list`.
            yield* tx
              .insert(AccountTable)
              .values({ id, ...columns })
              .onConflictDoUpdate({ target: AccountTable.id, set: { ...columns, time_updated: Date.now() } })
            yield* select(tx, id, orgID)
          }),
          { behavior: "immediate" },
        )
      }, orFail),
      remove: Effect.fn("AccountRepo.remove")(function* (accountID) {
        yield* db.transaction(
          Effect.fnUntraced(function* (tx) {
            // Matches only if the removed account is the active one; otherwise the choice stays.
            // It comes before the delete, so the state doesn't name a row that is already gone.
            yield* tx
              .update(AccountStateTable)
              .set({ active_account_id: null, active_org_id: null })
              .where(eq(AccountStateTable.active_account_id, accountID))
            yield* tx.delete(AccountTable).where(eq(AccountTable.id, accountID))
          }),
          { behavior: "immediate" },
        )
      }, orFail),
    })
  }),
)

export const node = makeGlobalNode({ service: Service, layer, deps: [Database.node] })

export const use = serviceUse(Service)
