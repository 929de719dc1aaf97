import type { SnapshotFileDiff } from "@vantelo/engine/client/operations"
import { createMemo, createSignal, For, Show } from "solid-js"
import * as Accordion from "@kobalte/core/accordion"
import { DiffChanges } from "../changes/DiffChanges.tsx"
import { FileHeader } from "../changes/FileAccordion.tsx"
import { resolveFileDiff } from "../changes/fileDiffs.ts"
import { separatorsOf } from "../tools/separatorsOf.ts"
import { FileView } from "./FileView.tsx"
import { usePageTexts } from "./pageTexts.ts"

/** What a turn has changed, closed at first. */
export function ChangedFiles(props: { readonly diffs: readonly SnapshotFileDiff[] }) {
  const text = usePageTexts()
  const [expanded, setExpanded] = createSignal<string[]>([])
  return (
    <section data-component="changed-files">
      <h2>
        {text("changes")} <DiffChanges changes={props.diffs} />
      </h2>
      <Accordion.Root multiple value={expanded()} onChange={setExpanded} data-scope="apply-patch">
        <For each={props.diffs} keyed={({ file }) => file}>
          {(diff) => (
            <Accordion.Item value={diff().file}>
              <FileHeader path={diff().file} actions={<DiffChanges changes={diff()} />} />
              <Accordion.Content>
                <Show when={expanded().includes(diff().file)}>
                  <Difference diff={diff()} />
                </Show>
              </Accordion.Content>
            </Accordion.Item>
          )}
        </For>
      </Accordion.Root>
    </section>
  )
}

function Difference(props: { readonly diff: SnapshotFileDiff }) {
  const fileDiff = createMemo(() => resolveFileDiff(props.diff))
  return <FileView mode="diff" fileDiff={fileDiff()} hunkSeparators={separatorsOf(fileDiff())} />
}
