/**
 * What happens in a session of the newer generation. Its messages and tables follow from the stored events; increments of
 * streamed texts reach only those who listen at the moment.
 */
import { Schema } from "effect"
import * as Event from "../../foundation/event/Event.ts"
import * as Location from "../../foundation/event/Location.ts"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import { ProviderMetadata } from "../../llm/Content.ts"
import { ToolContent } from "../../llm/ToolOutput.ts"
import * as ModelV2 from "../../provider/ModelV2.ts"
import { TokenTotals } from "../record/Tokens.ts"
import { Delivery } from "./Delivery.ts"
import { Prompt } from "./Prompt.ts"
import * as SessionMessage from "./SessionMessage.ts"
import { RevertState } from "./SessionSchema.ts"

const { Boolean, Finite, String, Unknown } = Schema

const durable = { aggregate: "sessionID", version: 1 } as const
const settlement = { aggregate: "sessionID", version: 2 } as const

const ofSession = { timestamp: Finite, sessionID: SessionID }
const inMessage = { ...ofSession, messageID: SessionMessage.ID }
const inStep = { ...ofSession, assistantMessageID: SessionMessage.ID }
const ofCall = { ...inStep, callID: String }

const AnyRecord = Schema.Record(String, Unknown)
const providerMetadata = { providerMetadata: optionalOmitted(ProviderMetadata) }
const provider = Schema.Struct({
  /** The provider runs the tool itself. */
  executed: Boolean,
  metadata: optionalOmitted(ProviderMetadata),
})
const output = { structured: AnyRecord, content: Schema.Array(ToolContent) }

export const AgentSwitched = Event.define({
  type: "session.next.agent.switched",
  durable,
  schema: { ...inMessage, agent: String },
})

export const ModelSwitched = Event.define({
  type: "session.next.model.switched",
  durable,
  schema: { ...inMessage, model: ModelV2.Ref },
})

export const Moved = Event.define({
  type: "session.next.moved",
  durable,
  schema: {
    ...ofSession,
    location: Location.Ref,
    /** From the project's directory. */
    subdirectory: optionalOmitted(String),
  },
})

const prompted = { ...inMessage, prompt: Prompt, delivery: Delivery }

/** Dated when the prompt was sent, not when the agent took it up. */
export const Prompted = Event.define({ type: "session.next.prompted", durable, schema: prompted })

export const PromptAdmitted = Event.define({ type: "session.next.prompt.admitted", durable, schema: prompted })

export const ContextUpdated = Event.define({
  type: "session.next.context.updated",
  durable,
  schema: { ...inMessage, text: String },
})

export const Synthetic = Event.define({
  type: "session.next.synthetic",
  durable,
  schema: { ...inMessage, text: String },
})

export const Shell = {
  Started: Event.define({
    type: "session.next.shell.started",
    durable,
    schema: { ...inMessage, callID: String, command: String },
  }),
  Ended: Event.define({
    type: "session.next.shell.ended",
    durable,
    schema: { ...ofSession, callID: String, output: String },
  }),
}

export const Step = {
  Started: Event.define({
    type: "session.next.step.started",
    durable,
    schema: { ...inStep, agent: String, model: ModelV2.Ref, snapshot: optionalOmitted(String) },
  }),
  Ended: Event.define({
    type: "session.next.step.ended",
    durable: settlement,
    schema: {
      ...inStep,
      finish: String,
      cost: Finite,
      tokens: TokenTotals,
      snapshot: optionalOmitted(String),
      /** What changed since the step began. */
      files: optionalOmitted(Schema.Array(String)),
    },
  }),
  Failed: Event.define({
    type: "session.next.step.failed",
    durable: settlement,
    schema: { ...inStep, error: SessionMessage.UnknownError },
  }),
}

const ofText = { ...inStep, textID: String }

export const Text = {
  Started: Event.define({ type: "session.next.text.started", durable, schema: ofText }),
  Delta: Event.define({ type: "session.next.text.delta", schema: { ...ofText, delta: String } }),
  Ended: Event.define({ type: "session.next.text.ended", durable, schema: { ...ofText, text: String } }),
}

const ofReasoning = { ...inStep, reasoningID: String }

export const Reasoning = {
  Started: Event.define({
    type: "session.next.reasoning.started",
    durable,
    schema: { ...ofReasoning, ...providerMetadata },
  }),
  Delta: Event.define({ type: "session.next.reasoning.delta", schema: { ...ofReasoning, delta: String } }),
  Ended: Event.define({
    type: "session.next.reasoning.ended",
    durable,
    schema: { ...ofReasoning, text: String, ...providerMetadata },
  }),
}

export const Tool = {
  Input: {
    Started: Event.define({
      type: "session.next.tool.input.started",
      durable,
      schema: { ...ofCall, name: String },
    }),
    Delta: Event.define({ type: "session.next.tool.input.delta", schema: { ...ofCall, delta: String } }),
    Ended: Event.define({ type: "session.next.tool.input.ended", durable, schema: { ...ofCall, text: String } }),
  },
  Called: Event.define({
    type: "session.next.tool.called",
    durable,
    schema: { ...ofCall, tool: String, input: AnyRecord, provider },
  }),
  Progress: Event.define({ type: "session.next.tool.progress", durable, schema: { ...ofCall, ...output } }),
  Success: Event.define({
    type: "session.next.tool.success",
    durable,
    schema: {
      ...ofCall,
      ...output,
      outputPaths: optionalOmitted(Schema.Array(String)),
      result: optionalOmitted(Unknown),
      provider,
    },
  }),
  Failed: Event.define({
    type: "session.next.tool.failed",
    durable,
    schema: { ...ofCall, error: SessionMessage.UnknownError, result: optionalOmitted(Unknown), provider },
  }),
}

export const RetryError = Schema.Struct({
  message: String,
  statusCode: optionalOmitted(Finite),
  isRetryable: Boolean,
  responseHeaders: optionalOmitted(Schema.Record(String, String)),
  responseBody: optionalOmitted(String),
  metadata: optionalOmitted(Schema.Record(String, String)),
}).annotate({ identifier: "session.next.retry_error" })
export type RetryError = typeof RetryError.Type

export const Retried = Event.define({
  type: "session.next.retried",
  durable,
  schema: { ...ofSession, attempt: Finite, error: RetryError },
})

const compactionReason = { reason: SessionMessage.CompactionReason }

export const Compaction = {
  Started: Event.define({
    type: "session.next.compaction.started",
    durable,
    schema: { ...inMessage, ...compactionReason },
  }),
  Delta: Event.define({ type: "session.next.compaction.delta", schema: { ...inMessage, text: String } }),
  Ended: Event.define({
    type: "session.next.compaction.ended",
    durable,
    schema: { ...inMessage, ...compactionReason, text: String, recent: String },
  }),
}

export const RevertEvent = {
  Staged: Event.define({
    type: "session.next.revert.staged",
    durable,
    schema: { ...ofSession, revert: RevertState },
  }),
  Cleared: Event.define({ type: "session.next.revert.cleared", durable, schema: ofSession }),
  Committed: Event.define({ type: "session.next.revert.committed", durable, schema: inMessage }),
}

export const DurableDefinitions = Event.inventory(
  AgentSwitched,
  ModelSwitched,
  Moved,
  Prompted,
  PromptAdmitted,
  ContextUpdated,
  Synthetic,
  Shell.Started,
  Shell.Ended,
  Step.Started,
  Step.Ended,
  Step.Failed,
  Text.Started,
  Text.Ended,
  Tool.Input.Started,
  Tool.Input.Ended,
  Tool.Called,
  Tool.Progress,
  Tool.Success,
  Tool.Failed,
  Reasoning.Started,
  Reasoning.Ended,
  Retried,
  Compaction.Started,
  Compaction.Ended,
  RevertEvent.Staged,
  RevertEvent.Cleared,
  RevertEvent.Committed,
)

export const Definitions = Event.inventory(
  AgentSwitched,
  ModelSwitched,
  Moved,
  Prompted,
  PromptAdmitted,
  ContextUpdated,
  Synthetic,
  Shell.Started,
  Shell.Ended,
  Step.Started,
  Step.Ended,
  Step.Failed,
  Text.Started,
  Text.Delta,
  Text.Ended,
  Reasoning.Started,
  Reasoning.Delta,
  Reasoning.Ended,
  Tool.Input.Started,
  Tool.Input.Delta,
  Tool.Input.Ended,
  Tool.Called,
  Tool.Progress,
  Tool.Success,
  Tool.Failed,
  Retried,
  Compaction.Started,
  Compaction.Delta,
  Compaction.Ended,
  RevertEvent.Staged,
  RevertEvent.Cleared,
  RevertEvent.Committed,
)

/** What the history of a session consists of. */
export const Durable = Schema.Union(DurableDefinitions, { mode: "oneOf" })
  .annotate({ identifier: "SessionDurableEvent" })
  .pipe(Schema.toTaggedUnion("type"))
export type Durable = typeof Durable.Type

export const All = Schema.Union(Definitions, { mode: "oneOf" }).pipe(Schema.toTaggedUnion("type"))
export type All = typeof All.Type
