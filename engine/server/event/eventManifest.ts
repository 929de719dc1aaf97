/** Every event that the engine knows, each listed by its own subsystem. Published records and streams are made from it. */
import { Schema } from "effect"
import { pluginDefinitions, referenceDefinitions } from "../../agent/next/registryEvents.ts"
import * as FileEvent from "../../file/FileEvent.ts"
import * as Event from "../../foundation/event/Event.ts"
import * as TuiEvent from "../../foundation/event/TuiEvent.ts"
import * as Vcs from "../../git/Vcs.ts"
import * as CommandEvent from "../../loop/command/commandEvent.ts"
import * as LspEvent from "../../lsp/LspEvent.ts"
import * as Compaction from "../../loop/compaction/sessionCompactionEvent.ts"
import * as mcpEvent from "../../mcp/mcpEvent.ts"
import * as InstallationEvent from "../../package/installation/InstallationEvent.ts"
import * as PermissionV2 from "../../permission/next/PermissionV2.ts"
import * as PermissionRequest from "../../permission/PermissionRequest.ts"
import * as ProjectEvent from "../../project/ProjectEvent.ts"
import * as PtyInfo from "../../project/terminal/PtyInfo.ts"
import * as WorktreeEvent from "../../project/worktree/WorktreeEvent.ts"
import * as Workspace from "../../share/workspace/WorkspaceInfo.ts"
import * as Catalux from "../../provider/catalog/Catalux.ts"
import * as CatalogV2 from "../../provider/next/CatalogV2.ts"
import * as Integration from "../../provider/next/integration/records.ts"
import * as QuestionV2 from "../../session/next/QuestionV2.ts"
import * as NextSessionEvent from "../../session/next/SessionEvent.ts"
import * as Question from "../../session/Question.ts"
import * as SessionEvent from "../../session/record/sessionEvents.ts"
import * as SessionStatus from "../../session/SessionStatus.ts"
import * as TodoList from "../../session/TodoList.ts"

const { Event: integrationEvents } = Integration

const stored = SessionEvent.Definitions.filter(Event.isDurable)
const live = SessionEvent.Definitions.filter((definition) => !Event.isDurable(definition))

/** Of the server itself. */
export const serverEvents = Event.inventory(
  Event.define({ type: "server.connected", schema: {} }),
  Event.define({ type: "server.heartbeat", schema: {} }),
  Event.define({ type: "global.disposed", schema: {} }),
)

export const InstanceDisposed = Event.define({
  type: "server.instance.disposed",
  schema: { directory: Schema.String },
})

export const coreDefinitions = Event.inventory(...stored, ...NextSessionEvent.Definitions)

export const foundationDefinitions = Event.inventory(
  ...Catalux.Definitions,
  ...integrationEvents.Definitions,
  ...CatalogV2.Definitions,
  ...coreDefinitions,
)

export const featureDefinitions = Event.inventory(
  FileEvent.Edited,
  ...referenceDefinitions,
  ...PermissionV2.Definitions,
  ...pluginDefinitions,
  ProjectEvent.DirectoriesUpdated,
  FileEvent.Updated,
  ...PtyInfo.Definitions,
  ...QuestionV2.Definitions,
)

/** What the newer generation of routes tells of. */
export const ServerDefinitions = Event.inventory(
  ...foundationDefinitions,
  ...featureDefinitions,
  ...TodoList.Definitions,
)

export const Definitions: ReadonlyArray<Event.Definition> = Event.inventory(
  ...foundationDefinitions,
  ...live,
  ...featureDefinitions,
  ...TodoList.Definitions,
  ...PermissionRequest.Definitions,
  ...TuiEvent.Definitions,
  ...CommandEvent.Definitions,
  ...LspEvent.Definitions,
  ...ProjectEvent.Definitions,
  ...WorktreeEvent.Definitions,
  ...Workspace.Definitions,
  ...InstallationEvent.Definitions,
  ...SessionStatus.Definitions,
  ...Question.Definitions,
  ...Compaction.Definitions,
  ...mcpEvent.Definitions,
  ...Vcs.Definitions,
  ...serverEvents,
)

/** The newest definition of each type. */
export const Latest = Event.latest(Definitions)
