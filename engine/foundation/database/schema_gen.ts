import { createIndexes, createTable } from "./createTable.ts"
import { inOrder, type Migration } from "./Migration.ts"
import { AccountStateTable, AccountTable, ControlAccountTable } from "./tables/account.ts"
import { CredentialTable } from "./tables/credential.ts"
import { DataMigrationTable } from "./tables/dataMigration.ts"
import { EventSequenceTable, EventTable } from "./tables/event.ts"
import { PermissionTable, ProjectDirectoryTable, ProjectTable, WorkspaceTable } from "./tables/project.ts"
import { MessageTable, PartTable, SessionContextEpochTable, SessionInputTable } from "./tables/session.ts"
import { SessionMessageTable, SessionShareTable, SessionTable, TodoTable } from "./tables/session.ts"

const tables = [
  WorkspaceTable,
  DataMigrationTable,
  AccountStateTable,
  AccountTable,
  ControlAccountTable,
  CredentialTable,
  EventSequenceTable,
  EventTable,
  PermissionTable,
  ProjectDirectoryTable,
  ProjectTable,
  MessageTable,
  PartTable,
  SessionContextEpochTable,
  SessionInputTable,
  SessionMessageTable,
  SessionTable,
  TodoTable,
  SessionShareTable,
]

/**
 * The present schema, which an empty database receives in one step. A change to a table needs an entry in
 * `migrations.ts` as well, which brings existing databases to the same schema.
 */
export const schema_gen: Pick<Migration, "up"> = {
  up: inOrder(...tables.map(createTable), ...tables.flatMap(createIndexes)),
}
