/*
 * Draws a task call as a card without details that leads to the session where the task is done,
 * and registers it under "task". The child session's id decides most of it: the link, whether the
 * card can be clicked, and where a click or key press goes. Agent name and colours come from
 * taskAgent, and the indicator shows whether the call is pending.
 */
import { Show } from "solid-js"
import { useI18n } from "../../kit/I18n.tsx"
import { Icon } from "../../kit/Icon.tsx"
import { isNewLayout } from "../../kit/isNewLayout.ts"
import { Spinner } from "../../kit/Spinner.tsx"
import { TextShimmer } from "../../kit/TextShimmer.tsx"
import { SessionProgressIndicatorV2 } from "../../kit/v2/SessionProgressIndicatorV2.tsx"
import { BasicTool } from "../cards/BasicTool.tsx"
import { taskAgent } from "../cards/taskAgent.ts"
import { taskSession } from "../cards/taskSession.ts"
import { useData } from "../data/Data.tsx"
import { followSession } from "../parts/followSession.ts"
import { isPending } from "../parts/isPending.ts"
import { sessionLink } from "../parts/toolLabels.ts"
import { ToolRegistry, type ToolRendererProps } from "../parts/ToolRegistry.ts"
import { textIn } from "./inputFields.ts"

/**
 * Taken from taskAgent, so that Indicator keeps to whatever that returns.
 */
type Agent = ReturnType<typeof taskAgent>

/** A task that another agent does, in a session of its own. */
function TaskTool(props: ToolRendererProps) {
  const { t } = useI18n()
  const data = useData()
  // The id in the metadata wins. Until there is one, taskSession looks for a match among the known
  // sessions, and it may find none.
  const child = () =>
    textIn(props.metadata["sessionId"]) ||
    taskSession(props.input, data.sessionID, data.store.session, data.store.agent)
  const agent = () => taskAgent(props.input["subagent_type"], data.store.agent)
  // The session's id stands in for a missing description. A background task described as "Find
  // uses" reads "Find uses (background)", but with no text at all the suffix is dropped as well.
  const subtitle = () => {
    const text = textIn(props.input["description"]) || (child() ?? "")
    return text && props.metadata["background"] === true ? `${text} (background)` : text
  }
  const href = () => sessionLink(child(), data.sessionHref)
  // Needs a child session and also a way to reach it, be it the callback or a link.
  const clickable = () => Boolean(child() && (data.navigateToSession ?? href()))
  const pressKey = (event: KeyboardEvent) => {
    const id = child()
    // A link handles its keys itself.
    if (!id || !clickable() || href() || !["Enter", " "].includes(event.key)) return
    // Keeps the space key from scrolling the page as well.
    event.preventDefault()
    data.navigateToSession?.(id)
  }
  // Props are passed one by one here, not spread, since the card has no content to open.
  return (
    <BasicTool
      status={props.status}
      hideDetails
      triggerAsLink
      triggerHref={href()}
      clickable={clickable()}
      onTriggerClick={(event) => followSession(event, child(), data.navigateToSession)}
      onTriggerKeyDown={pressKey}
      trigger={
        <div
          data-component="task-tool-card"
          style={{ "--task-agent-color": agent().v2Color, "--task-agent-legacy-color": agent().color }}
        >
          <div data-component="task-tool-surface">
            <div data-slot="basic-tool-tool-info-structured">
              <div data-slot="basic-tool-tool-info-main">
                <Indicator agent={agent()} isPending={isPending(props.status)} />
                <span data-slot="basic-tool-tool-title" data-component="task-tool-title">
                  <TextShimmer text={agent().name ?? t("ui.tool.agent.default")} active={isPending(props.status)} />
                </span>
                <Show when={subtitle()}>
                  <span data-slot="basic-tool-tool-subtitle">{subtitle()}</span>
                </Show>
              </div>
            </div>
          </div>
          <Show when={clickable()}>
            <div data-component="task-tool-action">
              <Icon name="square-arrow-top-right" size="small" />
            </div>
          </Show>
        </div>
      }
    />
  )
}

/**
 * While pending, a spinner in the agent's colour, or in a default one if it has none. The two
 * layouts differ in spinner and colour field.
 */
function Indicator(props: { readonly agent: Agent; readonly isPending: boolean }) {
  return (
    <Show when={props.isPending} fallback={<AgentIcon />}>
      <div data-component="task-tool-spinner" style={{ color: props.agent.color ?? "var(--icon-interactive-base)" }}>
        <Show when={isNewLayout()} fallback={<Spinner />}>
          <SessionProgressIndicatorV2
            style={{ color: props.agent.v2Color ?? "light-dark(var(--v2-text-text-base), #ffffff)" }}
          />
        </Show>
      </div>
    </Show>
  )
}

/**
 * Draws nothing in the old layout, so there a task that is no longer pending has only its title
 * and subtitle.
 */
function AgentIcon() {
  return (
    <Show when={isNewLayout()}>
      <div data-component="task-tool-icon">
        <Icon name="subagent" size="small" />
      </div>
    </Show>
  )
}

ToolRegistry.register({ name: "task", render: TaskTool })
