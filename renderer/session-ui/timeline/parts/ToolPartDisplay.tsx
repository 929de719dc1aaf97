/*
 * Draws a tool call: nothing if it is hidden, a note for a dismissed question, an error card for a
 * failure, and otherwise the card registered for the tool or the generic one. Small readers turn
 * the state, whose fields depend on its status, into plain values for these components. The
 * ordinary and the error card get their open state from the same function, so a caller controls
 * both alike.
 */
import type { ToolPart } from "@vantelo/engine/client/operations"
import { Match, Show, Switch } from "solid-js"
import { Dynamic } from "@solidjs/web"
import { useI18n } from "../../kit/I18n.tsx"
import { GenericTool } from "../cards/GenericTool.tsx"
import { ToolErrorCard } from "../cards/ToolErrorCard.tsx"
import { useData } from "../data/Data.tsx"
import { followSession } from "./followSession.ts"
import { isPending } from "./isPending.ts"
import type { PartProps } from "./PartProps.ts"
import { sessionLink, webSearchProviderLabel } from "./toolLabels.ts"
import { type ToolInput, ToolRegistry } from "./ToolRegistry.ts"

/**
 * Stands for missing input or metadata, so that a field can be read without first asking whether
 * the object is there.
 */
const nothing: ToolInput = {}

/**
 * An empty string means no error, so a failed call whose error is empty gets its ordinary card.
 */
const errorOf = ({ state }: ToolPart) => (state.status === "error" ? state.error : "")
const metadataOf = ({ state }: ToolPart) => ("metadata" in state ? state.metadata : undefined) ?? nothing
const outputOf = ({ state }: ToolPart) => ("output" in state ? state.output : undefined)

const isHidden = ({ tool, state }: ToolPart) => tool === "todowrite" || (tool === "question" && isPending(state.status))

const isDismissed = (part: ToolPart) => part.tool === "question" && errorOf(part).includes("dismissed this question")

type ToolPartProps = PartProps<ToolPart>

/** The state of a card whose caller keeps it. */
const controlledOpen = ({ onToolOpenChange, toolOpen, defaultOpen }: ToolPartProps) =>
  onToolOpenChange ? (toolOpen ?? defaultOpen ?? false) : undefined

/** A call of a tool, by the card of that tool, or what went wrong. */
export function ToolPartDisplay(props: ToolPartProps) {
  // The dismissed question must be matched first: it carries an error too, and the next Match
  // would draw it as a failure.
  return (
    <Show when={!isHidden(props.part)}>
      <div data-component="tool-part-wrapper" data-timeline-part-id={props.part.id}>
        <Switch fallback={<ToolCard {...props} />}>
          <Match when={isDismissed(props.part)}>
            <DismissedQuestions />
          </Match>
          <Match when={errorOf(props.part)}>
            <FailedCall {...props} />
          </Match>
        </Switch>
      </div>
    </Show>
  )
}

function ToolCard(props: ToolPartProps) {
  // Dynamic lets the component change with the tool's name. A name without a registered card falls
  // back to GenericTool.
  return (
    <Dynamic
      component={ToolRegistry.render(props.part.tool) ?? GenericTool}
      tool={props.part.tool}
      input={props.part.state.input ?? nothing}
      metadata={metadataOf(props.part)}
      output={outputOf(props.part)}
      status={props.part.state.status}
      sessionID={props.part.sessionID}
      hideDetails={props.hideDetails}
      defaultOpen={props.defaultOpen}
      open={controlledOpen(props)}
      onOpenChange={props.onToolOpenChange}
      deferContent={props.deferToolContent}
      virtualizeDiff={props.virtualizeDiff}
      onContentRendered={props.onContentRendered}
    />
  )
}

function DismissedQuestions() {
  const { t } = useI18n()
  return <div data-slot="questions-dismissed">{t("ui.messagePart.questions.dismissed")}</div>
}

const textOf = (value: unknown) => (typeof value === "string" && value !== "" ? value : undefined)

function FailedCall(props: ToolPartProps) {
  const { t } = useI18n()
  const data = useData()
  const isTask = () => props.part.tool === "task"
  // Only a task is asked for a child session. An ID that is empty or no string counts as none, and
  // the card then gets no link.
  const child = () => (isTask() ? textOf(metadataOf(props.part)["sessionId"]) : undefined)
  // A task without a usable description shows the child's ID: "" with "ses_1" gives "ses_1".
  const description = () => (isTask() ? (textOf(props.part.state.input["description"]) ?? child()) : undefined)
  const title = () =>
    props.part.tool === "websearch" ? webSearchProviderLabel(metadataOf(props.part)["provider"], t) : undefined
  return (
    <ToolErrorCard
      tool={props.part.tool}
      error={errorOf(props.part)}
      title={title()}
      subtitle={description()}
      href={sessionLink(child(), data.sessionHref)}
      onSubtitleClick={(event) => followSession(event, child(), data.navigateToSession)}
      defaultOpen={props.defaultOpen}
      open={controlledOpen(props)}
      onOpenChange={props.onToolOpenChange}
    />
  )
}
