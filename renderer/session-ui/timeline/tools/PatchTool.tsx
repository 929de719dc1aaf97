/*
 * Draws a patch call, which may touch several files, and registers it under "patch". The list in
 * the metadata is read by patchFiles, and its length picks the layout: one file gets a card like
 * that of an edit, any other count gets a card with an accordion item for each file. Both layouts
 * end in FileChange, which draws the difference, and both show ChangeMark beside the path.
 */
import { createEffect, createMemo, createSignal, For, Match, Show, Switch } from "solid-js"
import { Dynamic } from "@solidjs/web"
import * as Accordion from "@kobalte/core/accordion"
import { type SessionTextKey, useI18n } from "../../kit/I18n.tsx"
import { BasicTool } from "../cards/BasicTool.tsx"
import { scheduleFrameMount } from "../cards/deferredMount.ts"
import { DiffChanges } from "../changes/DiffChanges.tsx"
import { FileHeader, stickyOffset, ToolFileAccordion } from "../changes/FileAccordion.tsx"
import { useFileComponent } from "../changes/FileComponent.tsx"
import { type PatchFile, patchFiles, type PatchKind } from "../changes/PatchFile.ts"
import { isPending } from "../parts/isPending.ts"
import { ToolRegistry, type ToolRendererProps } from "../parts/ToolRegistry.ts"
import { FileTrigger } from "./FileTrigger.tsx"
import { separatorsOf } from "./separatorsOf.ts"

interface Mark {
  readonly type: "added" | "removed" | "modified"
  readonly text: SessionTextKey
}

/**
 * An update has no mark of its own. ChangeMark shows its counts of changed lines instead.
 */
const marks: Readonly<Record<Exclude<PatchKind, "update">, Mark>> = {
  add: { type: "added", text: "ui.patch.action.created" },
  delete: { type: "removed", text: "ui.patch.action.deleted" },
  move: { type: "modified", text: "ui.patch.action.moved" },
}

function ChangeMark(props: { readonly file: PatchFile }) {
  const { t } = useI18n()
  // Undefined for an update, which sends Show to its fallback.
  const mark = () => (props.file.type === "update" ? undefined : marks[props.file.type])
  return (
    <Show when={mark()} fallback={<DiffChanges changes={props.file} />}>
      {(known) => (
        <span data-slot="apply-patch-change" data-type={known().type}>
          {t(known().text)}
        </span>
      )}
    </Show>
  )
}

interface PatchProps {
  readonly call: ToolRendererProps
  readonly files: readonly PatchFile[]
}

/** Several files at once, which it may also add, move and delete. */
function PatchTool(props: ToolRendererProps) {
  const files = createMemo(() => patchFiles(props.metadata["files"]))
  // The condition yields the file itself when there is just one. An empty list goes to
  // SeveralFiles too, which copes with it.
  return (
    <div data-component="apply-patch-tool">
      <Show when={files().length === 1 && files()[0]} fallback={<SeveralFiles call={props} files={files()} />}>
        {(file) => <OneFile call={props} file={file()} />}
      </Show>
    </div>
  )
}

function OneFile(props: { readonly call: ToolRendererProps; readonly file: PatchFile }) {
  return (
    <BasicTool
      {...props.call}
      defer={props.call.deferContent !== false}
      trigger={
        <FileTrigger
          component="edit-trigger"
          title="ui.tool.patch"
          path={props.file.relativePath}
          isPending={isPending(props.call.status)}
          actions={
            <Show when={!isPending(props.call.status)}>
              <DiffChanges changes={props.file} />
            </Show>
          }
        />
      }
    >
      <ToolFileAccordion path={props.file.relativePath} actions={<ChangeMark file={props.file} />}>
        <FileChange call={props.call} file={props.file} />
      </ToolFileAccordion>
    </BasicTool>
  )
}

/**
 * OneFile leaves hunkSeparators out, while FileItem works them out from the file's difference.
 */
interface FileChangeProps {
  readonly call: ToolRendererProps
  readonly file: PatchFile
  readonly hunkSeparators?: ReturnType<typeof separatorsOf> | undefined
}

function FileChange(props: FileChangeProps) {
  const { component } = useFileComponent()
  return (
    <div data-component="apply-patch-file-diff">
      <Dynamic
        component={component}
        mode="diff"
        fileDiff={props.file.view.fileDiff}
        hunkSeparators={props.hunkSeparators}
        virtualize={props.call.virtualizeDiff}
        onRendered={props.call.onContentRendered}
      />
    </div>
  )
}

function SeveralFiles(props: PatchProps) {
  const { t } = useI18n()
  // Holds the filePath of each open item. It must match the value given to Accordion.Item;
  // relativePath is only for display.
  const [expanded, setExpanded] = createSignal<string[]>([])
  // A plain variable, since nothing has to be drawn again when it changes.
  let isSeeded = false
  // What was deleted has little to show.
  createEffect(
    () => props.files,
    (files) => {
      // Files may arrive after the card is mounted, so seeding waits for the first list that is
      // not empty. It happens once, so that later updates do not reopen what the reader has
      // closed. With a added, b deleted and c updated, a and c start open.
      if (isSeeded || files.length === 0) return
      isSeeded = true
      setExpanded(files.filter(({ type }) => type !== "delete").map(({ filePath }) => filePath))
    },
  )
  // PatchTool sends a single file to OneFile, so the count here is zero or at least two and the
  // plural word fits.
  const subtitle = () => (props.files.length > 0 ? `${props.files.length} ${t("ui.common.file.other")}` : "")
  // Without files there is only a title, and no accordion.
  return (
    <Switch fallback={<BasicTool {...props.call} trigger={{ title: t("ui.tool.patch") }} />}>
      <Match when={props.files.length > 0}>
        <BasicTool
          {...props.call}
          defer={props.call.deferContent !== false}
          trigger={{ title: t("ui.tool.patch"), subtitle: subtitle() }}
        >
          <Accordion.Root
            multiple
            value={expanded()}
            onChange={setExpanded}
            data-scope="apply-patch"
            style={stickyOffset}
          >
            <For each={props.files}>
              {(file) => <FileItem call={props.call} file={file} isOpen={expanded().includes(file.filePath)} />}
            </For>
          </Accordion.Root>
        </BasicTool>
      </Match>
    </Switch>
  )
}

/** Its difference is drawn a frame after it was opened, and goes at once. */
function FileItem(props: FileChangeProps & { readonly isOpen: boolean }) {
  // Follows isOpen with a delay on opening, so that the item can open before the costly content is
  // built.
  const [visible, setVisible] = createSignal(false)
  createEffect(
    () => props.isOpen,
    (isOpen) => {
      // The result is returned so that the effect runs it as its cleanup before the next change of
      // isOpen, or when the item is removed.
      if (isOpen) return scheduleFrameMount(() => setVisible(true))
      setVisible(false)
    },
  )
  // When deferContent is false, the difference is drawn without waiting for `visible`.
  return (
    <Accordion.Item value={props.file.filePath} data-type={props.file.type}>
      <FileHeader path={props.file.relativePath} actions={<ChangeMark file={props.file} />} />
      <Accordion.Content>
        <Show when={visible() || props.call.deferContent === false}>
          <FileChange call={props.call} file={props.file} hunkSeparators={separatorsOf(props.file.view.fileDiff)} />
        </Show>
      </Accordion.Content>
    </Accordion.Item>
  )
}

ToolRegistry.register({ name: "patch", render: PatchTool })
