import { createEffect, createMemo, createSignal, createStore, For, onSettled, Show } from "solid-js"
import { FileComponentProvider } from "../changes/FileComponent.tsx"
import { DataProvider, type SessionData } from "../data/Data.tsx"
import { Timeline } from "../rows/Timeline.ts"
import { TimelineRow } from "../rows/TimelineRow.ts"
import "../tools/index.ts"
import { FileView } from "./FileView.tsx"
import { type Connection, followSession } from "./followSession.ts"
import { keepAtEnd } from "./keepAtEnd.ts"
import { messageAsItStands } from "./leftOpen.ts"
import { usePageTexts } from "./pageTexts.ts"
import { noRecords, type SessionRecords } from "./SessionRecords.ts"
import { TimelineRowView } from "./TimelineRowView.tsx"

interface SessionPageProps {
  readonly baseUrl: string
  readonly sessionID: string
}

/** One session from top to bottom. It grows while the agent works. */
export function SessionPage(props: SessionPageProps) {
  const text = usePageTexts()
  const [records, change] = createStore(noRecords())
  const [connection, setConnection] = createSignal<Connection>("loading")
  let page!: HTMLElement
  onSettled(() => keepAtEnd(page))
  onSettled(() => {
    const end = new AbortController()
    void followSession(props.baseUrl, props.sessionID, { change, connected: setConnection }, end.signal)
    return () => end.abort()
  })
  createEffect(
    () => records.session?.title,
    (title) => {
      if (title) document.title = title
    },
  )
  const told = (state: Exclude<Connection, "live">) =>
    typeof state === "string" ? text(state) : `${text("brokenSettings")} ${state.brokenSettings}`
  return (
    <main ref={page} data-component="session-page">
      <Show when={records.session}>{(session) => <h1>{session().title}</h1>}</Show>
      <DataProvider
        data={dataOf(records)}
        directory={records.session?.directory ?? ""}
        sessionID={props.sessionID}
        onSessionHref={(id) => `/view/${id}`}
      >
        <FileComponentProvider component={FileView}>
          <Rows records={records} />
        </FileComponentProvider>
      </DataProvider>
      <Show when={connection() === "live" && records.messages.length === 0}>
        <p data-component="page-state">{text("empty")}</p>
      </Show>
      <Show when={connection() !== "live" && (connection() as Exclude<Connection, "live">)}>
        {(state) => (
          <p data-component="page-state" role="status">
            {told(state())}
          </p>
        )}
      </Show>
    </main>
  )
}

/** What the views of the parts read. */
const dataOf = (records: SessionRecords): SessionData => ({
  get provider() {
    return { all: records.providers }
  },
  get part() {
    return records.parts
  },
  get part_text_accum_delta() {
    return records.growing
  },
  get session() {
    return records.children
  },
  get agent() {
    return records.agents
  },
})

function Rows(props: { readonly records: SessionRecords }) {
  const rows = createMemo(() => {
    const { messages, parts, status } = props.records
    const entries = messages.map(({ id, role }) => ({ id, type: role }))
    const byID = new Map(messages.map((message) => [message.id, messageAsItStands(message, status)]))
    const getMessage = (id: string) => byID.get(id)
    return Timeline.constructSessionMessageRows(
      entries,
      getMessage,
      (id) => parts[id] ?? [],
      true,
      status.type,
      false,
      [],
    ).rows
  })
  return (
    <div data-component="timeline">
      <For each={rows()} keyed={TimelineRow.key}>
        {(row) => <StableRow row={row()} records={props.records} />}
      </For>
    </div>
  )
}

/** Each change brings all rows anew. Only those that differ are drawn again. */
function StableRow(props: { readonly row: TimelineRow; readonly records: SessionRecords }) {
  const row = createMemo(() => props.row, { equals: TimelineRow.equals })
  return <TimelineRowView row={row()} records={props.records} />
}
