/*
 * Draws the heading of a file card: a title that shimmers while the call is pending, then the
 * file's name and directory, with the caller's actions beside them.
 */
import { Show } from "solid-js"
import type { JSX } from "@solidjs/web"
import { type SessionTextKey, useI18n } from "../../kit/I18n.tsx"
import { TextShimmer } from "../../kit/TextShimmer.tsx"
import { getDirectory } from "../cards/projectPaths.ts"
import { getFilename } from "../data/paths.ts"

interface FileTriggerProps {
  /**
   * Written to data-component on the outer element.
   */
  readonly component: "edit-trigger" | "write-trigger"
  readonly title: SessionTextKey
  readonly path: string
  readonly isPending: boolean
  readonly actions?: JSX.Element
}

/** Names the file that a call has changed, once it has. */
export function FileTrigger(props: FileTriggerProps) {
  const { t } = useI18n()
  // Once the call is no longer pending, `src/a.ts` shows name and directory, while `a.ts` has no
  // slash and gets no directory. The actions are placed even while pending, so a caller that wants
  // them hidden must do that itself.
  return (
    <div data-component={props.component}>
      <div data-slot="message-part-title-area">
        <div data-slot="message-part-title">
          <span data-slot="message-part-title-text">
            <TextShimmer text={t(props.title)} active={props.isPending} />
          </span>
          <Show when={!props.isPending}>
            <span data-slot="message-part-title-filename">{getFilename(props.path)}</span>
          </Show>
        </div>
        <Show when={!props.isPending && props.path.includes("/")}>
          <div data-slot="message-part-path">
            <span data-slot="message-part-directory">{getDirectory(props.path)}</span>
          </div>
        </Show>
      </div>
      <div data-slot="message-part-actions">{props.actions}</div>
    </div>
  )
}
