/*
 * Draws an edit call as a card that holds the file's difference and its diagnostics, and registers
 * it under "edit". What the metadata reports in filediff comes first, and the strings of the input
 * fill in where it is absent or cannot be resolved. The accessors read props anew, so the card
 * follows a call from pending to done.
 */
import { createMemo, Show } from "solid-js"
import { Dynamic } from "@solidjs/web"
import { BasicTool } from "../cards/BasicTool.tsx"
import { DiagnosticsDisplay, getDiagnostics } from "../cards/Diagnostics.tsx"
import { DiffChanges } from "../changes/DiffChanges.tsx"
import { ToolFileAccordion } from "../changes/FileAccordion.tsx"
import { type DiffViewProps, useFileComponent } from "../changes/FileComponent.tsx"
import { resolveFileDiff } from "../changes/fileDiffs.ts"
import { isPending } from "../parts/isPending.ts"
import { ToolRegistry, type ToolInput, type ToolRendererProps } from "../parts/ToolRegistry.ts"
import { FileTrigger } from "./FileTrigger.tsx"
import { separatorsOf } from "./separatorsOf.ts"
import { textIn } from "./inputFields.ts"

/**
 * Metadata comes in unchecked, so the name and texts are unknown here and pass through textIn or
 * optionalText before use.
 */
interface ReportedDiff {
  readonly file?: unknown
  readonly patch?: unknown
  readonly before?: unknown
  readonly after?: unknown
  readonly additions?: number
  readonly deletions?: number
}

const reported = ({ filediff }: ToolInput) =>
  typeof filediff === "object" && filediff !== null ? (filediff as ReportedDiff) : undefined

const optionalText = (value: unknown) => (typeof value === "string" ? value : undefined)

/** What the engine has reported, or else the texts that the call would exchange. */
const differenceOf = (diff: ReportedDiff | undefined, input: ToolInput): DiffViewProps => {
  const name = textIn(diff?.file) || textIn(input["filePath"])
  const patch = optionalText(diff?.patch)
  const before = optionalText(diff?.before)
  const after = optionalText(diff?.after)
  try {
    // Thrown so that a missing report ends in the same fallback as one that resolveFileDiff
    // rejects.
    if (!diff) throw new Error("There is no report yet")
    const fileDiff = resolveFileDiff({ file: name, before, after, ...(patch !== undefined && { patch }) })
    return { mode: "diff", fileDiff, hunkSeparators: separatorsOf(fileDiff) }
  } catch {
    // With `??` a reported empty text counts: a `before` of "" is kept and not replaced by
    // oldString.
    return {
      mode: "diff",
      before: { name, contents: before ?? textIn(input["oldString"]) },
      after: { name, contents: after ?? textIn(input["newString"]) },
    }
  }
}

function EditTool(props: ToolRendererProps) {
  const { component } = useFileComponent()
  const diff = () => reported(props.metadata)
  const filePath = () => textIn(props.input["filePath"])
  // The reported name wins over the one in the input. As long as both are empty, the accordion is
  // left out.
  const path = () => textIn(diff()?.file) || filePath()
  // Undefined while pending, which keeps the counts out of both the trigger and the accordion,
  // even if a report is there already.
  const changes = () => (isPending(props.status) ? undefined : diff())
  // Lazy, so the difference is not worked out before the content that spreads it is rendered.
  const difference = createMemo(() => differenceOf(diff(), props.input), { lazy: true })
  const count = () => <Show when={changes()}>{(known) => <DiffChanges changes={known()} />}</Show>
  return (
    <div data-component="edit-tool">
      <BasicTool
        {...props}
        defer={props.deferContent !== false}
        trigger={
          <FileTrigger
            component="edit-trigger"
            title="ui.messagePart.title.edit"
            path={filePath()}
            isPending={isPending(props.status)}
            actions={count()}
          />
        }
      >
        <Show when={path()}>
          <ToolFileAccordion path={path()} actions={count()}>
            <div data-component="edit-content">
              <Dynamic
                component={component}
                {...difference()}
                virtualize={props.virtualizeDiff}
                onRendered={props.onContentRendered}
              />
            </div>
          </ToolFileAccordion>
        </Show>
        <DiagnosticsDisplay diagnostics={getDiagnostics(props.metadata["diagnostics"], filePath())} />
      </BasicTool>
    </div>
  )
}

ToolRegistry.register({ name: "edit", render: EditTool })
