import type { Message, Part, SessionStatus } from "@vantelo/engine/client/operations"
import { type Component, For, Match, Show, Switch } from "solid-js"
import { Dynamic } from "@solidjs/web"
import { FileIcon } from "../../kit/FileIcon.tsx"
import { useI18n } from "../../kit/I18n.tsx"
import { isNewLayout } from "../../kit/isNewLayout.ts"
import { TextShimmer } from "../../kit/TextShimmer.tsx"
import { getFilename } from "../data/paths.ts"
import { MessageDivider } from "../parts/MessageDivider.tsx"
import { PART_MAPPING } from "../parts/PART_MAPPING.ts"
import { MessageComment } from "../rows/MessageComment.ts"
import type { PartRef } from "../rows/groupParts.ts"
import { renderable } from "../rows/renderable.ts"
import type { TimelineRow } from "../rows/TimelineRow.ts"
import { ChangedFiles } from "./ChangedFiles.tsx"
import { partAsItStands } from "./leftOpen.ts"
import { usePageTexts } from "./pageTexts.ts"
import type { SessionRecords } from "./SessionRecords.ts"

type RowOf<Tag extends TimelineRow["_tag"]> = Extract<TimelineRow, { readonly _tag: Tag }>

interface RowProps<Row = TimelineRow> {
  readonly row: Row
  readonly records: SessionRecords
}

const views: { readonly [Tag in TimelineRow["_tag"]]: (props: RowProps<RowOf<Tag>>) => unknown } = {
  TurnGap: () => <hr data-component="turn-gap" />,
  CommentStrip: (props) => <Comments parts={props.records.parts[props.row.userMessageID] ?? []} />,
  UserMessage: (props) => <UserMessage parts={props.records.parts[props.row.userMessageID] ?? []} />,
  TurnDivider: (props) => <Divider label={props.row.label} />,
  AssistantPart: (props) => <PartGroup row={props.row} records={props.records} />,
  Thinking: (props) => <Thinking heading={props.row.reasoningHeading} />,
  Retry: (props) => <Retry status={props.records.status} />,
  DiffSummary: (props) => <ChangedFiles diffs={props.row.diffs} />,
  Error: (props) => (
    <p data-component="turn-error" role="alert">
      {props.row.text}
    </p>
  ),
}

export function TimelineRowView(props: RowProps) {
  return <Dynamic component={views[props.row._tag] as Component<RowProps>} row={props.row} records={props.records} />
}

function Divider(props: { readonly label: RowOf<"TurnDivider">["label"] }) {
  const { t } = useI18n()
  return (
    <MessageDivider label={t(props.label === "compaction" ? "ui.messagePart.compaction" : "ui.message.interrupted")} />
  )
}

const linesOf = ({ path, selection }: MessageComment) => {
  if (!selection) return path
  const { startLine, endLine } = selection
  return startLine === endLine ? `${path}:${startLine}` : `${path}:${startLine}-${endLine}`
}

function Comments(props: { readonly parts: readonly Part[] }) {
  const comments = () => props.parts.flatMap((part) => MessageComment.fromPart(part) ?? [])
  return (
    <ul data-component="comment-strip">
      <For each={comments()}>
        {(comment) => (
          <li>
            <code>{linesOf(comment)}</code> {comment.comment}
          </li>
        )}
      </For>
    </ul>
  )
}

/** As it was typed. What the engine has added for the model is left out. */
function UserMessage(props: { readonly parts: readonly Part[] }) {
  const texts = () => props.parts.filter((part) => part.type === "text").filter(({ synthetic }) => !synthetic)
  const files = () => props.parts.filter((part) => part.type === "file")
  return (
    <Show when={texts().length + files().length > 0}>
      <div data-component="user-message" dir="auto">
        <For each={texts()} keyed={({ id }) => id}>
          {(part) => <p>{part().text}</p>}
        </For>
        <For each={files()} keyed={({ id }) => id}>
          {(part) => <AttachedFile name={part().filename ?? part().mime} />}
        </For>
      </div>
    </Show>
  )
}

function AttachedFile(props: { readonly name: string }) {
  return (
    <span data-component="attached-file">
      <FileIcon node={{ path: props.name, type: "file" }} aria-hidden="true" />
      {getFilename(props.name)}
    </span>
  )
}

function PartGroup(props: RowProps<RowOf<"AssistantPart">>) {
  const refs = () => (props.row.group.type === "part" ? [props.row.group.ref] : props.row.group.refs)
  return (
    <div data-component="part-group" data-type={props.row.group.type}>
      <For each={refs()} keyed={({ partID }) => partID}>
        {(ref) => <AssistantPart partRef={ref()} records={props.records} />}
      </For>
    </div>
  )
}

const isLastOfTurn = (messages: readonly Message[], message: Message | undefined) =>
  message?.role === "assistant" &&
  messages.findLast((other) => other.role === "assistant" && other.parentID === message.parentID)?.id === message.id

function AssistantPart(props: { readonly partRef: PartRef; readonly records: SessionRecords }) {
  const parts = () => props.records.parts[props.partRef.messageID] ?? []
  const part = () => parts().find(({ id }) => id === props.partRef.partID)
  const message = () => props.records.messages.find(({ id }) => id === props.partRef.messageID)
  const isEnd = () => parts().findLast((other) => renderable(other))?.id === props.partRef.partID
  // An answer of several steps is copied where it ends.
  const copied = () => (isEnd() && isLastOfTurn(props.records.messages, message()) ? undefined : null)
  return (
    <Show when={part()}>
      {(known) => (
        <Dynamic
          component={PART_MAPPING[known().type]}
          part={partAsItStands(known(), message(), props.records.status)}
          message={message()}
          showAssistantCopyPartID={copied()}
          useV2Actions={isNewLayout()}
        />
      )}
    </Show>
  )
}

function Thinking(props: { readonly heading: string | undefined }) {
  const text = usePageTexts()
  return (
    <p data-component="thinking">
      <TextShimmer text={props.heading ?? text("thinking")} />
    </p>
  )
}

function Retry(props: { readonly status: SessionStatus }) {
  const text = usePageTexts()
  const reason = () => (props.status.type === "retry" ? props.status.message : "")
  return (
    <p data-component="thinking">
      <Switch fallback={text("retry")}>
        <Match when={reason()}>{`${text("retry")} ${reason()}`}</Match>
      </Switch>
    </p>
  )
}
