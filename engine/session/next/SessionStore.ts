/** Reads sessions and their conversations. They change through events only. */
import { Context, Effect, Layer, Predicate, Schema } from "effect"
import * as Database from "../../foundation/database/Database.ts"
import { eq } from "../../foundation/database/drizzle.ts"
import { SessionMessageTable, SessionTable } from "../../foundation/database/tables/session.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import { makeGlobalNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import type * as PermissionV2 from "../../permission/next/PermissionV2.ts"
import type { Rule } from "../../permission/PermissionRule.ts"
import { tokensOf } from "../SessionRow.ts"
import * as SessionHistory from "./SessionHistory.ts"
import type * as SessionMessage from "./SessionMessage.ts"
import { Info } from "./SessionSchema.ts"
import * as storedMessages from "./storedMessages.ts"

type Messages = ReadonlyArray<SessionMessage.Message>

export interface Interface {
  readonly get: (id: SessionID) => Effect.Effect<Info | undefined>
  /** What whoever created the session allows and forbids there. */
  readonly rules: (id: SessionID) => Effect.Effect<PermissionV2.Ruleset>
  /** The conversation as it stands, from the newest compaction on. */
  readonly context: (id: SessionID) => Effect.Effect<Messages, SessionHistory.MessageDecodeError>
  /** The same for a system prompt that was written at `baselineSeq`. */
  readonly runnerContext: (
    id: SessionID,
    baselineSeq: number,
  ) => Effect.Effect<Messages, SessionHistory.MessageDecodeError>
  /** In whatever session it is. */
  readonly message: (
    id: SessionMessage.ID,
  ) => Effect.Effect<{ readonly sessionID: SessionID; readonly message: SessionMessage.Message } | undefined>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/SessionStore") {}

const decode = Schema.decodeUnknownEffect(Info)

interface StoredModel {
  readonly id: string
  readonly providerID: string
  readonly variant?: string
}

const modelOf = (model: StoredModel | null) => model && { ...model, variant: model.variant ?? "default" }

/** Sessions that were taken back where nothing keeps versions have no differences. */
const revertOf = (revert: object | null) => revert && { diff: "", ...revert }

/** What a row holds as NULL or as an empty text is missing from the record. */
const present = (fields: Readonly<Record<string, unknown>>) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => Predicate.isNotNullish(value) && value !== ""))

export const fromRow = (row: typeof SessionTable.$inferSelect) =>
  decode({
    id: row.id,
    projectID: row.project_id,
    title: row.title,
    cost: row.cost,
    tokens: tokensOf(row),
    location: { directory: row.directory, ...present({ workspaceID: row.workspace_id }) },
    time: {
      created: row.time_created,
      updated: row.time_updated,
      ...present({ archived: row.time_archived || undefined }),
    },
    ...present({
      parentID: row.parent_id,
      agent: row.agent,
      model: modelOf(row.model as StoredModel | null),
      subpath: row.path,
      revert: revertOf(row.revert as object | null),
    }),
  })

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const { db } = yield* Database.Service
    return Service.of({
      get: Effect.fn("SessionStore.get")(function* (id) {
        const [row] = yield* db.select().from(SessionTable).where(eq(SessionTable.id, id))
        return row && (yield* fromRow(row))
      }, Effect.orDie),
      rules: Effect.fn("SessionStore.rules")(function* (id) {
        const [row] = yield* db
          .select({ rules: SessionTable.permission })
          .from(SessionTable)
          .where(eq(SessionTable.id, id))
        const rules = (row?.rules ?? []) as ReadonlyArray<Rule>
        return rules.map(({ permission, pattern, action }) => ({
          action: permission,
          resource: pattern,
          effect: action,
        }))
      }, Effect.orDie),
      context: Effect.fn("SessionStore.context")((id) => SessionHistory.load(db, id)),
      runnerContext: Effect.fn("SessionStore.runnerContext")((id, baselineSeq) =>
        SessionHistory.loadForRunner(db, id, baselineSeq),
      ),
      message: Effect.fn("SessionStore.message")(function* (id) {
        const [row] = yield* db.select().from(SessionMessageTable).where(eq(SessionMessageTable.id, id))
        if (!row) return undefined
        return { sessionID: SessionID.make(row.session_id), message: yield* storedMessages.fromRow(row) }
      }, Effect.orDie),
    })
  }),
)

export const node = makeGlobalNode({ service: Service, layer, deps: [Database.node] })

export const use = serviceUse(Service)
