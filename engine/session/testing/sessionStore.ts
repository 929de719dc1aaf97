/** The session store over a database of its own, with one project, and messages to put into it. */
import { Effect, Layer } from "effect"
import * as Database from "../../foundation/database/Database.ts"
import { AbsolutePath } from "../../foundation/database/storedPath.ts"
import { ProjectTable } from "../../foundation/database/tables/project.ts"
import * as DurableEvents from "../../foundation/event/DurableEvents.ts"
import * as EventV2 from "../../foundation/event/EventV2.ts"
import * as EventV2Bridge from "../../foundation/event/EventV2Bridge.ts"
import { MessageID } from "../../foundation/identifier/MessageID.ts"
import { PartID } from "../../foundation/identifier/PartID.ts"
import type { SessionID } from "../../foundation/identifier/SessionID.ts"
import { type InstanceContext, InstanceRef } from "../../foundation/instance/InstanceRef.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import * as ModelV2 from "../../provider/ModelV2.ts"
import * as ProviderV2 from "../../provider/ProviderV2.ts"
import * as BackgroundJob from "../BackgroundJob.ts"
import type { Assistant, Message, User } from "../record/Message.ts"
import type { Part, StepFinishPart, TextPart } from "../record/Part.ts"
import * as NextSessionEvent from "../next/SessionEvent.ts"
import * as SessionStore from "../next/SessionStore.ts"
import * as SessionEvent from "../record/sessionEvents.ts"
import * as Session from "../Session.ts"

export const instance: InstanceContext = {
  directory: "/repository/packages/one",
  worktree: "/repository",
  project: { id: "project", worktree: "/repository", vcs: "git" },
}

export const inInstance = Effect.provideService(InstanceRef, instance)

export const addProject = Database.Service.use(({ db }) =>
  db
    .insert(ProjectTable)
    .values({ id: instance.project.id, worktree: AbsolutePath.make(instance.worktree), sandboxes: [] })
    .onConflictDoNothing(),
)

/** In memory, unless a file is given. */
export const storeIn = (file = ":memory:") =>
  Layer.effectDiscard(addProject).pipe(
    Layer.provideMerge(
      LayerNode.compile(
        LayerNode.group([
          Database.node,
          EventV2.node,
          EventV2Bridge.node,
          BackgroundJob.node,
          Session.node,
          SessionStore.node,
        ]),
        [
          [Database.node, Database.layerFromPath(file)],
          [DurableEvents.node, DurableEvents.layerOf(SessionEvent.Definitions, NextSessionEvent.Definitions)],
        ],
      ),
    ),
  )

const model = { providerID: ProviderV2.ID.anthropic, modelID: ModelV2.ID.make("opus") }

export const question = (sessionID: SessionID, changes: Partial<User> = {}): User => ({
  id: MessageID.ascending(),
  sessionID,
  role: "user",
  time: { created: Date.now() },
  agent: "build",
  model,
  ...changes,
})

export const answer = ({ id, sessionID, time }: User, changes: Partial<Assistant> = {}): Assistant => ({
  id: MessageID.ascending(),
  sessionID,
  role: "assistant",
  time: { created: Math.ceil(time.created) },
  parentID: id,
  ...model,
  mode: "build",
  agent: "build",
  path: { cwd: instance.directory, root: instance.worktree },
  cost: 0,
  tokens: Session.EmptyTokens,
  ...changes,
})

type Content<P extends Part> = Omit<P, "id" | "sessionID" | "messageID">

export const partOf = <P extends Part>({ id, sessionID }: Message, content: Content<P>): P =>
  ({ id: PartID.ascending(), sessionID, messageID: id, ...content }) as P

export const text = (message: Message, content: string) => partOf<TextPart>(message, { type: "text", text: content })

/** The end of a step that read so many tokens. */
export const step = (message: Message, cost: number, input: number) =>
  partOf<StepFinishPart>(message, {
    type: "step-finish",
    reason: "stop",
    cost,
    tokens: { ...Session.EmptyTokens, input },
  })
