import { File, FileDiff, registerCustomTheme } from "@pierre/diffs"
import { createEffect, onSettled, Show, untrack } from "solid-js"
import { TessaretTheme } from "../../kit/TessaretTheme.ts"
import type { DiffViewProps, FileViewProps, TextViewProps } from "../changes/FileComponent.tsx"

registerCustomTheme(TessaretTheme.name, async () => TessaretTheme as never)

/** Its colours know both modes. As a single theme it would count as dark. */
const theme = { light: TessaretTheme.name, dark: TessaretTheme.name }

const look = { theme, disableFileHeader: true, overflow: "scroll" } as const

/** The lines of a file, or what has changed in them. */
export function FileView(props: FileViewProps) {
  return (
    <Show when={props.mode === "diff"} fallback={<Contents {...(props as TextViewProps)} />}>
      <Difference {...(props as DiffViewProps)} />
    </Show>
  )
}

function Difference(props: DiffViewProps) {
  let host!: HTMLDivElement
  const hunkSeparators = untrack(() => props.hunkSeparators ?? "simple")
  const view = new FileDiff({ ...look, diffStyle: "unified", hunkSeparators })
  createEffect(
    () => ({ fileDiff: props.fileDiff, oldFile: props.before, newFile: props.after }),
    ({ fileDiff, oldFile, newFile }) => {
      if (fileDiff) view.render({ fileDiff, containerWrapper: host })
      else if (oldFile && newFile) view.render({ oldFile, newFile, containerWrapper: host })
      props.onRendered?.()
    },
  )
  onSettled(() => () => view.cleanUp())
  return <div ref={host} data-component="file-view" dir="ltr" />
}

function Contents(props: TextViewProps) {
  let host!: HTMLDivElement
  const view = new File(look)
  createEffect(
    () => props.file,
    ({ name, contents, cacheKey }) => {
      view.render({ file: { name, contents, ...(cacheKey && { cacheKey }) }, containerWrapper: host })
      props.onRendered?.()
    },
  )
  onSettled(() => () => view.cleanUp())
  return <div ref={host} data-component="file-view" dir="ltr" />
}
