/** Sessions between their table and the rest of the engine. What a row holds as NULL is missing from the record. */
import { Predicate } from "effect"
import type { SessionTable } from "../foundation/database/tables/session.ts"
import { MessageID } from "../foundation/identifier/MessageID.ts"
import { PartID } from "../foundation/identifier/PartID.ts"
import * as SessionMessage from "./next/SessionMessage.ts"
import type { SessionInfo } from "./record/SessionInfo.ts"
import type { TokenTotals } from "./record/Tokens.ts"

export type Row = typeof SessionTable.$inferSelect
/**
 * What an insert takes: columns that are nullable or have a default may be missing here, while
 * `Row` has them all.
 */
export type Values = typeof SessionTable.$inferInsert

/**
 * Stands in for the tokens of a record without any, so that their columns get 0. It is one shared
 * object, so nobody may change it.
 */
export const EmptyTokens: TokenTotals = { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } }

/**
 * Asks for each key of the record, optional ones included, so that a forgotten field is a type
 * error. The values are unchecked, since NULL has to pass until `recordOf` drops it.
 */
type Fields<A> = Readonly<Record<keyof A, unknown>>

/** The columns are trusted to hold what was written into them. */
const recordOf = <A extends object>(fields: Fields<A>): A =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => Predicate.isNotNullish(value))) as A

/**
 * One count is enough for a summary: 3 additions and two NULLs give 3, 0 and 0. Zeros count as
 * present, but diffs alone don't make a summary. Missing diffs are left out by `recordOf`.
 */
const summaryOf = ({ summary_additions, summary_deletions, summary_files, summary_diffs }: Row) => {
  if ([summary_additions, summary_deletions, summary_files].every(Predicate.isNull)) return undefined
  return recordOf<NonNullable<SessionInfo["summary"]>>({
    additions: summary_additions ?? 0,
    deletions: summary_deletions ?? 0,
    files: summary_files ?? 0,
    diffs: summary_diffs,
  })
}

/**
 * `toRow` stores the message's identifier as that of another type, so it is made a `MessageID`
 * again here. An empty or missing `partID` is left out.
 */
const revertOf = ({ messageID, partID, snapshot, diff }: NonNullable<SessionInfo["revert"]>) =>
  recordOf<NonNullable<SessionInfo["revert"]>>({
    messageID: MessageID.make(messageID),
    partID: partID ? PartID.make(partID) : undefined,
    snapshot,
    diff,
  })

/**
 * Puts the flat columns into the nested form that `toRow` takes apart.
 */
export const tokensOf = (row: Row) => ({
  input: row.tokens_input,
  output: row.tokens_output,
  reasoning: row.tokens_reasoning,
  cache: { read: row.tokens_cache_read, write: row.tokens_cache_write },
})

/**
 * The way back from `toRow`, though not an exact one: a record without cost or tokens returns with
 * zeros. The nested records are built first, and those that come out as undefined or null are
 * dropped by the outer `recordOf`. An empty `share_url` counts as not shared.
 */
export const fromRow = (row: Row): SessionInfo =>
  recordOf<SessionInfo>({
    id: row.id,
    slug: row.slug,
    projectID: row.project_id,
    workspaceID: row.workspace_id,
    directory: row.directory,
    path: row.path,
    parentID: row.parent_id,
    summary: summaryOf(row),
    cost: row.cost,
    tokens: tokensOf(row),
    share: row.share_url ? { url: row.share_url } : undefined,
    title: row.title,
    agent: row.agent,
    model: row.model,
    version: row.version,
    metadata: row.metadata,
    time: recordOf<SessionInfo["time"]>({
      created: row.time_created,
      updated: row.time_updated,
      compacting: row.time_compacting,
      archived: row.time_archived,
    }),
    permission: row.permission,
    revert: row.revert && revertOf(row.revert as NonNullable<SessionInfo["revert"]>),
  })

/** Leaves out the columns of missing fields, except for what a session has used and its revert. */
export const toRow = ({ summary, tokens = EmptyTokens, revert, time, ...info }: SessionInfo): Values => ({
  ...recordOf<Omit<Values, "revert">>({
    id: info.id,
    project_id: info.projectID,
    workspace_id: info.workspaceID,
    parent_id: info.parentID,
    slug: info.slug,
    directory: info.directory,
    path: info.path,
    title: info.title,
    version: info.version,
    share_url: info.share?.url,
    summary_additions: summary?.additions,
    summary_deletions: summary?.deletions,
    summary_files: summary?.files,
    summary_diffs: summary?.diffs,
    metadata: info.metadata,
    cost: info.cost ?? 0,
    tokens_input: tokens.input,
    tokens_output: tokens.output,
    tokens_reasoning: tokens.reasoning,
    tokens_cache_read: tokens.cache.read,
    tokens_cache_write: tokens.cache.write,
    permission: info.permission,
    agent: info.agent,
    model: info.model,
    time_created: time.created,
    time_updated: time.updated,
    time_compacting: time.compacting,
    time_archived: time.archived,
  }),
  revert: revert ? { ...revert, messageID: SessionMessage.ID.make(revert.messageID) } : null,
})
