/**
 * Sessions of both generations, and what belongs to one. `message` and `part` hold the first generation's conversation,
 * `session_message`, `session_input` and `session_context_epoch` the newer one's.
 */
import { createdColumn, directoryColumn, dispensableColumn, jsonColumn, pathColumn, Timestamps } from "../columns.ts"
import { index, integer, primaryKey, real, sqliteTable, text, uniqueIndex } from "../drizzle.ts"
import { ProjectTable } from "./project.ts"

const amount = () => integer().notNull().default(0)

export const SessionTable = sqliteTable(
  "session",
  {
    id: text().primaryKey(),
    project_id: text()
      .notNull()
      .references(() => ProjectTable.id, { onDelete: "cascade" }),
    workspace_id: text(),
    parent_id: text(),
    slug: text().notNull(),
    directory: directoryColumn().notNull(),
    path: pathColumn(),
    title: text().notNull(),
    version: text().notNull(),
    share_url: text(),
    summary_additions: integer(),
    summary_deletions: integer(),
    summary_files: integer(),
    summary_diffs: dispensableColumn(),
    metadata: dispensableColumn(),
    cost: real().notNull().default(0),
    tokens_input: amount(),
    tokens_output: amount(),
    tokens_reasoning: amount(),
    tokens_cache_read: amount(),
    tokens_cache_write: amount(),
    revert: dispensableColumn(),
    permission: jsonColumn(),
    agent: text(),
    model: dispensableColumn(),
    ...Timestamps,
    time_compacting: integer(),
    time_archived: integer(),
  },
  (table) => [
    index("session_project_idx").on(table.project_id),
    index("session_workspace_idx").on(table.workspace_id),
    index("session_parent_idx").on(table.parent_id),
  ],
)

const inSession = () => text().references(() => SessionTable.id, { onDelete: "cascade" })

export const MessageTable = sqliteTable(
  "message",
  { id: text().primaryKey(), session_id: inSession().notNull(), ...Timestamps, data: jsonColumn().notNull() },
  (table) => [index("message_session_time_created_id_idx").on(table.session_id, table.time_created, table.id)],
)

export const PartTable = sqliteTable(
  "part",
  {
    id: text().primaryKey(),
    message_id: text()
      .notNull()
      .references(() => MessageTable.id, { onDelete: "cascade" }),
    session_id: text().notNull(),
    ...Timestamps,
    data: jsonColumn().notNull(),
  },
  (table) => [
    index("part_message_id_id_idx").on(table.message_id, table.id),
    index("part_session_idx").on(table.session_id),
  ],
)

export const SessionContextEpochTable = sqliteTable("session_context_epoch", {
  session_id: inSession().primaryKey(),
  baseline: text().notNull(),
  snapshot: jsonColumn().notNull(),
  baseline_seq: integer().notNull(),
})

export const SessionInputTable = sqliteTable(
  "session_input",
  {
    id: text().primaryKey(),
    session_id: inSession().notNull(),
    prompt: jsonColumn().notNull(),
    delivery: text().notNull(),
    admitted_seq: integer().notNull(),
    promoted_seq: integer(),
    time_created: createdColumn(),
  },
  (table) => [
    index("session_input_session_pending_delivery_seq_idx").on(
      table.session_id,
      table.promoted_seq,
      table.delivery,
      table.admitted_seq,
    ),
    uniqueIndex("session_input_session_admitted_seq_idx").on(table.session_id, table.admitted_seq),
    uniqueIndex("session_input_session_promoted_seq_idx").on(table.session_id, table.promoted_seq),
  ],
)

export const SessionMessageTable = sqliteTable(
  "session_message",
  {
    id: text().primaryKey(),
    session_id: inSession().notNull(),
    type: text().notNull(),
    seq: integer().notNull(),
    ...Timestamps,
    data: jsonColumn().notNull(),
  },
  (table) => [
    uniqueIndex("session_message_session_seq_idx").on(table.session_id, table.seq),
    index("session_message_session_type_seq_idx").on(table.session_id, table.type, table.seq),
    index("session_message_session_time_created_id_idx").on(table.session_id, table.time_created, table.id),
    index("session_message_time_created_idx").on(table.time_created),
  ],
)

export const TodoTable = sqliteTable(
  "todo",
  {
    session_id: inSession().notNull(),
    content: text().notNull(),
    status: text().notNull(),
    priority: text().notNull(),
    position: integer().notNull(),
    ...Timestamps,
  },
  (table) => [
    primaryKey({ columns: [table.session_id, table.position] }),
    index("todo_session_idx").on(table.session_id),
  ],
)

export const SessionShareTable = sqliteTable("session_share", {
  session_id: inSession().primaryKey(),
  id: text().notNull(),
  secret: text().notNull(),
  url: text().notNull(),
  ...Timestamps,
})
