/** How databases of earlier builds come to the present schema, oldest step first. */
import { Effect } from "effect"
import { inOrder, type Migration } from "./Migration.ts"

/** Deletes a row together with the one that it names. */
const belongsTo = (table: string, column: string, target: string, key = "id") =>
  `CONSTRAINT fk_${table}_${column}_${target}_${key}_fk
    FOREIGN KEY (${column}) REFERENCES ${target} (${key}) ON DELETE CASCADE`

const timestamps = "time_created integer NOT NULL, time_updated integer NOT NULL"

/** Tables that can't be altered in place are copied into their new form. */
const rebuild = (table: string, clauses: string, columns: string, values = columns) => [
  `CREATE TABLE __new_${table} (${clauses})`,
  `INSERT INTO __new_${table} (${columns}) SELECT ${values} FROM ${table}`,
  `DROP TABLE ${table}`,
  `ALTER TABLE __new_${table} RENAME TO ${table}`,
]

/** The newer session state derives from events; a new layout of events starts it afresh. */
const resetNewerSessions = inOrder(
  "DELETE FROM session_context_epoch",
  "DELETE FROM session_input",
  "DELETE FROM session_message",
  "DELETE FROM event",
  "DELETE FROM event_sequence",
  "UPDATE session SET workspace_id = NULL WHERE workspace_id IS NOT NULL",
  "DELETE FROM workspace",
)

const firstTables = inOrder(
  `CREATE TABLE project (
    id text PRIMARY KEY, worktree text NOT NULL, vcs text, name text, icon_url text, icon_color text, ${timestamps},
    time_initialized integer, sandboxes text NOT NULL)`,
  `CREATE TABLE message (
    id text PRIMARY KEY, session_id text NOT NULL, ${timestamps}, data text NOT NULL,
    ${belongsTo("message", "session_id", "session")})`,
  `CREATE TABLE part (
    id text PRIMARY KEY, message_id text NOT NULL, session_id text NOT NULL, ${timestamps}, data text NOT NULL,
    ${belongsTo("part", "message_id", "message")})`,
  `CREATE TABLE permission (
    project_id text PRIMARY KEY, ${timestamps}, data text NOT NULL,
    ${belongsTo("permission", "project_id", "project")})`,
  `CREATE TABLE session (
    id text PRIMARY KEY, project_id text NOT NULL, parent_id text, slug text NOT NULL, directory text NOT NULL,
    title text NOT NULL, version text NOT NULL, share_url text, summary_additions integer, summary_deletions integer,
    summary_files integer, summary_diffs text, revert text, permission text, ${timestamps}, time_compacting integer,
    time_archived integer, ${belongsTo("session", "project_id", "project")})`,
  `CREATE TABLE todo (
    session_id text NOT NULL, content text NOT NULL, status text NOT NULL, priority text NOT NULL,
    position integer NOT NULL, ${timestamps}, CONSTRAINT todo_pk PRIMARY KEY (session_id, position),
    ${belongsTo("todo", "session_id", "session")})`,
  `CREATE TABLE session_share (
    session_id text PRIMARY KEY, id text NOT NULL, secret text NOT NULL, url text NOT NULL, ${timestamps},
    ${belongsTo("session_share", "session_id", "session")})`,
  "CREATE INDEX message_session_idx ON message (session_id)",
  "CREATE INDEX part_message_idx ON part (message_id)",
  "CREATE INDEX part_session_idx ON part (session_id)",
  "CREATE INDEX session_project_idx ON session (project_id)",
  "CREATE INDEX session_parent_idx ON session (parent_id)",
  "CREATE INDEX todo_session_idx ON todo (session_id)",
)

const assistantTotal = (path: string) => `coalesce(sum(json_extract(data, '$.${path}')), 0)`

/** GLOB takes a backslash as it stands. */
const isWindowsPath = (column: string) => String.raw`(${column} GLOB '[A-Za-z]:\*' OR ${column} GLOB '\\*')`
const isForwardWindowsPath = (column: string) => `(${column} GLOB '[A-Za-z]:*' OR ${column} GLOB '//*')`

export const migrations: ReadonlyArray<Migration> = [
  { id: "20260127222353_familiar_lady_ursula", up: firstTables },
  { id: "20260211171708_add_project_commands", up: inOrder("ALTER TABLE project ADD commands text") },
  {
    id: "20260213144116_wakeful_the_professor",
    up: inOrder(
      `CREATE TABLE control_account (
        email text NOT NULL, url text NOT NULL, access_token text NOT NULL, refresh_token text NOT NULL,
        token_expiry integer, active integer NOT NULL, ${timestamps},
        CONSTRAINT control_account_pk PRIMARY KEY (email, url))`,
    ),
  },
  {
    id: "20260225215848_workspace",
    up: inOrder(
      `CREATE TABLE workspace (
        id text PRIMARY KEY, branch text, project_id text NOT NULL, config text NOT NULL,
        ${belongsTo("workspace", "project_id", "project")})`,
    ),
  },
  {
    id: "20260227213759_add_session_workspace_id",
    up: inOrder(
      "ALTER TABLE session ADD workspace_id text",
      "CREATE INDEX session_workspace_idx ON session (workspace_id)",
    ),
  },
  {
    id: "20260228203230_blue_harpoon",
    up: inOrder(
      `CREATE TABLE account (
        id text PRIMARY KEY, email text NOT NULL, url text NOT NULL, access_token text NOT NULL,
        refresh_token text NOT NULL, token_expiry integer, selected_org_id text, ${timestamps})`,
      `CREATE TABLE account_state (
        id integer PRIMARY KEY NOT NULL,
        active_account_id text REFERENCES account (id) ON UPDATE NO ACTION ON DELETE SET NULL)`,
    ),
  },
  {
    id: "20260303231226_add_workspace_fields",
    up: inOrder(
      // A workspace of the first form has no type, and a later step deletes all workspaces anyway.
      "DELETE FROM workspace",
      "ALTER TABLE workspace ADD type text NOT NULL",
      "ALTER TABLE workspace ADD name text",
      "ALTER TABLE workspace ADD directory text",
      "ALTER TABLE workspace ADD extra text",
      "ALTER TABLE workspace DROP COLUMN config",
    ),
  },
  {
    id: "20260309230000_move_org_to_state",
    up: inOrder(
      "ALTER TABLE account_state ADD active_org_id text",
      `UPDATE account_state
        SET active_org_id = (SELECT selected_org_id FROM account WHERE account.id = account_state.active_account_id)`,
      "ALTER TABLE account DROP COLUMN selected_org_id",
    ),
  },
  {
    id: "20260312043431_session_message_cursor",
    up: inOrder(
      "DROP INDEX IF EXISTS message_session_idx",
      "DROP INDEX IF EXISTS part_message_idx",
      "CREATE INDEX message_session_time_created_id_idx ON message (session_id, time_created, id)",
      "CREATE INDEX part_message_id_id_idx ON part (message_id, id)",
    ),
  },
  {
    id: "20260323234822_events",
    up: inOrder(
      "CREATE TABLE event_sequence (aggregate_id text PRIMARY KEY, seq integer NOT NULL)",
      `CREATE TABLE event (
        id text PRIMARY KEY, aggregate_id text NOT NULL, seq integer NOT NULL, type text NOT NULL, data text NOT NULL,
        ${belongsTo("event", "aggregate_id", "event_sequence", "aggregate_id")})`,
    ),
  },
  {
    id: "20260410174513_workspace-name",
    up: inOrder(
      ...rebuild(
        "workspace",
        `id text PRIMARY KEY, type text NOT NULL, name text NOT NULL DEFAULT '', branch text, directory text,
          extra text, project_id text NOT NULL, ${belongsTo("workspace", "project_id", "project")}`,
        "id, type, branch, name, directory, extra, project_id",
        "id, type, branch, coalesce(name, ''), directory, extra, project_id",
      ),
    ),
  },
  {
    id: "20260413175956_chief_energizer",
    up: inOrder(
      `CREATE TABLE session_entry (
        id text PRIMARY KEY, session_id text NOT NULL, type text NOT NULL, ${timestamps}, data text NOT NULL,
        ${belongsTo("session_entry", "session_id", "session")})`,
      "CREATE INDEX session_entry_session_idx ON session_entry (session_id)",
      "CREATE INDEX session_entry_session_type_idx ON session_entry (session_id, type)",
      "CREATE INDEX session_entry_time_created_idx ON session_entry (time_created)",
    ),
  },
  {
    id: "20260423070820_add_icon_url_override",
    up: inOrder(
      "ALTER TABLE project ADD icon_url_override text",
      "UPDATE project SET icon_url_override = icon_url WHERE icon_url IS NOT NULL",
    ),
  },
  {
    id: "20260427172553_slow_nightmare",
    up: inOrder(
      `CREATE TABLE session_message (
        id text PRIMARY KEY, session_id text NOT NULL, type text NOT NULL, ${timestamps}, data text NOT NULL,
        ${belongsTo("session_message", "session_id", "session")})`,
      "DROP INDEX IF EXISTS session_entry_session_idx",
      "DROP INDEX IF EXISTS session_entry_session_type_idx",
      "DROP INDEX IF EXISTS session_entry_time_created_idx",
      "CREATE INDEX session_message_session_idx ON session_message (session_id)",
      "CREATE INDEX session_message_session_type_idx ON session_message (session_id, type)",
      "CREATE INDEX session_message_time_created_idx ON session_message (time_created)",
      "DROP TABLE session_entry",
    ),
  },
  { id: "20260428004200_add_session_path", up: inOrder("ALTER TABLE session ADD path text") },
  {
    id: "20260501142318_next_venus",
    up: inOrder("ALTER TABLE session ADD agent text", "ALTER TABLE session ADD model text"),
  },
  { id: "20260504145000_add_sync_owner", up: inOrder("ALTER TABLE event_sequence ADD owner_id text") },
  {
    id: "20260507164347_add_workspace_time",
    up: inOrder("ALTER TABLE workspace ADD time_used integer NOT NULL DEFAULT 0"),
  },
  {
    id: "20260510033149_session_usage",
    up: inOrder(
      "ALTER TABLE session ADD cost real NOT NULL DEFAULT 0",
      "ALTER TABLE session ADD tokens_input integer NOT NULL DEFAULT 0",
      "ALTER TABLE session ADD tokens_output integer NOT NULL DEFAULT 0",
      "ALTER TABLE session ADD tokens_reasoning integer NOT NULL DEFAULT 0",
      "ALTER TABLE session ADD tokens_cache_read integer NOT NULL DEFAULT 0",
      "ALTER TABLE session ADD tokens_cache_write integer NOT NULL DEFAULT 0",
      `UPDATE session SET
        (cost, tokens_input, tokens_output, tokens_reasoning, tokens_cache_read, tokens_cache_write) = (
          SELECT ${[
            "cost",
            "tokens.input",
            "tokens.output",
            "tokens.reasoning",
            "tokens.cache.read",
            "tokens.cache.write",
          ]
            .map(assistantTotal)
            .join(", ")}
          FROM message WHERE message.session_id = session.id AND json_extract(data, '$.role') = 'assistant')`,
    ),
  },
  {
    id: "20260511000411_data_migration_state",
    up: inOrder("CREATE TABLE data_migration (name text PRIMARY KEY, time_completed integer NOT NULL)"),
  },
  {
    id: "20260511173437_session-metadata",
    up: Effect.fnUntraced(function* (tx) {
      const column = yield* tx.get("SELECT name FROM pragma_table_info('session') WHERE name = 'metadata'")
      if (!column) yield* tx.run("ALTER TABLE session ADD metadata text")
    }),
  },
  {
    id: "20260601010001_normalize_storage_paths",
    up: inOrder(
      String.raw`UPDATE project SET worktree = replace(worktree, '\', '/') WHERE ${isWindowsPath("worktree")}`,
      String.raw`UPDATE project SET sandboxes = replace(sandboxes, '\\', '/')
        WHERE instr(sandboxes, '\') AND ${isForwardWindowsPath("worktree")}`,
      String.raw`UPDATE session SET directory = replace(directory, '\', '/') WHERE ${isWindowsPath("directory")}`,
      String.raw`UPDATE session SET path = replace(path, '\', '/')
        WHERE instr(path, '\') AND ${isForwardWindowsPath("directory")}`,
    ),
  },
  { id: "20260601202201_amazing_prowler", up: inOrder("DROP TABLE permission") },
  {
    id: "20260602002951_lowly_union_jack",
    up: inOrder(
      `CREATE TABLE permission (
        id text PRIMARY KEY, project_id text NOT NULL, action text NOT NULL, resource text NOT NULL, ${timestamps},
        ${belongsTo("permission", "project_id", "project")})`,
      "CREATE UNIQUE INDEX permission_project_action_resource_idx ON permission (project_id, action, resource)",
    ),
  },
  {
    id: "20260602182828_add_project_directories",
    up: inOrder(
      `CREATE TABLE project_directory (
        project_id text NOT NULL, directory text NOT NULL, type text NOT NULL, time_created integer NOT NULL,
        CONSTRAINT project_directory_pk PRIMARY KEY (project_id, directory),
        ${belongsTo("project_directory", "project_id", "project")})`,
    ),
  },
  {
    id: "20260603001617_session_message_projection_indexes",
    up: inOrder(
      "DROP INDEX IF EXISTS session_message_session_idx",
      "DROP INDEX IF EXISTS session_message_session_type_idx",
      "CREATE INDEX event_aggregate_seq_idx ON event (aggregate_id, seq)",
      "CREATE INDEX session_message_session_time_created_id_idx ON session_message (session_id, time_created, id)",
      `CREATE INDEX session_message_session_type_time_created_id_idx
        ON session_message (session_id, type, time_created, id)`,
    ),
  },
  {
    id: "20260603040000_session_message_projection_order",
    up: inOrder(
      "DELETE FROM session_message",
      "ALTER TABLE session_message ADD seq integer NOT NULL",
      "DROP INDEX IF EXISTS session_message_session_type_time_created_id_idx",
      "CREATE INDEX session_message_session_seq_idx ON session_message (session_id, seq)",
      "CREATE INDEX session_message_session_type_seq_idx ON session_message (session_id, type, seq)",
    ),
  },
  {
    id: "20260603141458_session_input_inbox",
    up: inOrder(
      `CREATE TABLE session_input (
        seq integer PRIMARY KEY AUTOINCREMENT, id text NOT NULL UNIQUE, session_id text NOT NULL, prompt text NOT NULL,
        delivery text NOT NULL, promoted_seq integer, time_created integer NOT NULL,
        ${belongsTo("session_input", "session_id", "session")})`,
      "CREATE INDEX session_input_session_pending_seq_idx ON session_input (session_id, promoted_seq, seq)",
    ),
  },
  {
    id: "20260603160727_jittery_ezekiel_stane",
    up: inOrder(
      "DROP INDEX IF EXISTS session_input_session_pending_seq_idx",
      "CREATE INDEX IF NOT EXISTS event_aggregate_type_seq_idx ON event (aggregate_id, type, seq)",
      `CREATE INDEX IF NOT EXISTS session_input_session_pending_delivery_seq_idx
        ON session_input (session_id, promoted_seq, delivery, seq)`,
      `CREATE INDEX IF NOT EXISTS session_message_session_time_created_id_idx
        ON session_message (session_id, time_created, id)`,
    ),
  },
  {
    id: "20260604172448_event_sourced_session_input",
    up: inOrder(
      "DELETE FROM session_input",
      "DELETE FROM session_message",
      "DELETE FROM event",
      "DELETE FROM event_sequence",
      "UPDATE session SET workspace_id = NULL",
      "DELETE FROM workspace",
      "DROP INDEX IF EXISTS event_aggregate_seq_idx",
      "CREATE UNIQUE INDEX event_aggregate_seq_idx ON event (aggregate_id, seq)",
      "DROP INDEX IF EXISTS session_message_session_seq_idx",
      "CREATE UNIQUE INDEX session_message_session_seq_idx ON session_message (session_id, seq)",
      "DROP TABLE session_input",
      `CREATE TABLE session_input (
        id text PRIMARY KEY, session_id text NOT NULL, prompt text NOT NULL, delivery text NOT NULL,
        admitted_seq integer NOT NULL, promoted_seq integer, time_created integer NOT NULL,
        ${belongsTo("session_input", "session_id", "session")})`,
      `CREATE INDEX session_input_session_pending_delivery_seq_idx
        ON session_input (session_id, promoted_seq, delivery, admitted_seq)`,
      "CREATE UNIQUE INDEX session_input_session_admitted_seq_idx ON session_input (session_id, admitted_seq)",
      "CREATE UNIQUE INDEX session_input_session_promoted_seq_idx ON session_input (session_id, promoted_seq)",
    ),
  },
  {
    id: "20260605003541_add_session_context_snapshot",
    up: inOrder(
      `CREATE TABLE session_context_epoch (
        session_id text PRIMARY KEY, baseline text NOT NULL, snapshot text NOT NULL, baseline_seq integer NOT NULL,
        replacement_seq integer, revision integer NOT NULL DEFAULT 0,
        ${belongsTo("session_context_epoch", "session_id", "session")})`,
    ),
  },
  {
    id: "20260605042240_add_context_epoch_agent",
    up: inOrder("ALTER TABLE session_context_epoch ADD agent text NOT NULL DEFAULT 'build'"),
  },
  {
    id: "20260611035744_credential",
    up: inOrder(
      `CREATE TABLE credential (
        id text PRIMARY KEY, connector_id text NOT NULL, method_id text NOT NULL, label text NOT NULL,
        value text NOT NULL, active integer NOT NULL DEFAULT false, ${timestamps})`,
      "CREATE UNIQUE INDEX credential_connector_active_idx ON credential (connector_id) WHERE active = 1",
    ),
  },
  {
    id: "20260611192811_lush_chimera",
    up: inOrder(
      "DROP INDEX IF EXISTS credential_connector_active_idx",
      "DROP TABLE credential",
      `CREATE TABLE credential (
        id text PRIMARY KEY, integration_id text, label text NOT NULL, value text NOT NULL, connector_id text,
        method_id text, active integer, ${timestamps})`,
    ),
  },
  {
    id: "20260612174303_project_dir_strategy",
    up: inOrder(
      "ALTER TABLE project_directory ADD strategy text",
      ...rebuild(
        "project_directory",
        `project_id text NOT NULL, directory text NOT NULL, type text, strategy text, time_created integer NOT NULL,
          CONSTRAINT project_directory_pk PRIMARY KEY (project_id, directory),
          ${belongsTo("project_directory", "project_id", "project")}`,
        "project_id, directory, type, time_created",
      ),
    ),
  },
  {
    id: "20260622142730_simplify_session_context_epoch",
    up: inOrder(
      "ALTER TABLE session_context_epoch DROP COLUMN agent",
      "ALTER TABLE session_context_epoch DROP COLUMN replacement_seq",
      "ALTER TABLE session_context_epoch DROP COLUMN revision",
    ),
  },
  { id: "20260622170816_reset_v2_session_state", up: resetNewerSessions },
  { id: "20260622202450_simplify_session_input", up: resetNewerSessions },
]
