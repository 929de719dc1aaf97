/*
 * Builds the collapsible frame around the changes of a file: a header with icon, folder, name and
 * actions, and the content below it. ToolFileAccordion wraps one file in an accordion of its own,
 * while FileHeader can also serve as the header in another accordion's item. The folder is shown
 * relative to the project, which is read from the Data context, so a header with a folder has to
 * be drawn inside that provider.
 */
import { Show } from "solid-js"
import type { JSX } from "@solidjs/web"
import * as Accordion from "@kobalte/core/accordion"
import { FileIcon } from "../../kit/FileIcon.tsx"
import { Icon } from "../../kit/Icon.tsx"
import { getDirectory } from "../cards/projectPaths.ts"
import { getFilename } from "../data/paths.ts"

/** The header sticks below the trigger of its card, which sticks to the top of the view. */
export const stickyOffset = { "--sticky-accordion-offset": "calc(32px + var(--tool-content-gap))" }

interface FileHeaderProps {
  readonly path: string
  /**
   * These are drawn inside the trigger, so a click on them also toggles the file unless it is kept
   * from bubbling.
   */
  readonly actions?: JSX.Element
}

/** Opens and closes what has changed in a file. */
export function FileHeader(props: FileHeaderProps) {
  // The marks around the folder embed it as left-to-right text, whatever the direction around it.
  return (
    <Accordion.Header data-component="sticky-accordion-header">
      <Accordion.Trigger>
        <div data-slot="apply-patch-trigger-content">
          <div data-slot="apply-patch-file-info">
            <FileIcon node={{ path: props.path, type: "file" }} aria-hidden="true" />
            <div data-slot="apply-patch-file-name-container">
              <Show when={props.path.includes("/")}>
                <span data-slot="apply-patch-directory">{`\u202A${getDirectory(props.path)}\u202C`}</span>
              </Show>
              <span data-slot="apply-patch-filename">{getFilename(props.path)}</span>
            </div>
          </div>
          <div data-slot="apply-patch-trigger-actions">
            {props.actions}
            <Icon name="chevron-grabber-vertical" size="small" />
          </div>
        </div>
      </Accordion.Trigger>
    </Accordion.Header>
  )
}

interface ToolFileAccordionProps extends FileHeaderProps {
  readonly children: JSX.Element
}

/** One changed file, open at first. */
export function ToolFileAccordion(props: ToolFileAccordionProps) {
  // The root's default and the item need the same value, or the file would start closed. The fixed
  // word stands in for an empty path.
  const value = () => props.path || "tool-file"
  return (
    <Accordion.Root multiple defaultValue={[value()]} data-scope="apply-patch" style={stickyOffset}>
      <Accordion.Item value={value()}>
        <FileHeader path={props.path} actions={props.actions} />
        <Accordion.Content>{props.children}</Accordion.Content>
      </Accordion.Item>
    </Accordion.Root>
  )
}
