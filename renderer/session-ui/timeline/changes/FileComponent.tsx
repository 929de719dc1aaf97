import type { FileDiffMetadata } from "@pierre/diffs"
import { type Component, untrack } from "solid-js"
import { createSimpleContext } from "../../kit/createSimpleContext.tsx"

interface NamedText {
  readonly name: string
  readonly contents: string
}

export interface DiffViewProps {
  readonly mode: "diff"
  readonly fileDiff?: FileDiffMetadata | undefined
  /** Two texts in place of a difference that is known. */
  readonly before?: NamedText | undefined
  readonly after?: NamedText | undefined
  readonly hunkSeparators?: "simple" | "line-info-basic" | undefined
  readonly virtualize?: boolean | undefined
  readonly onRendered?: (() => void) | undefined
}

export interface TextViewProps {
  readonly mode: "text"
  readonly file: NamedText & { readonly cacheKey?: string | undefined }
  readonly overflow: "scroll"
  readonly onRendered?: (() => void) | undefined
}

/** What a page has to draw of a file: a difference, or its text. */
export type FileViewProps = DiffViewProps | TextViewProps

interface FileComponentProps {
  readonly component: Component<FileViewProps>
}

/** The page that shows a session brings the view of its files. */
export const { provider: FileComponentProvider, use: useFileComponent } = createSimpleContext({
  name: "File component",
  init: (props: FileComponentProps) => ({ component: untrack(() => props.component) }),
})
