/*
 * Draws a write call as a card with the whole new text of the file, and registers it under
 * "write". Path and text come from the input, so they can be shown without any report in the
 * metadata; only the diagnostics are taken from there.
 */
import { Show } from "solid-js"
import { Dynamic } from "@solidjs/web"
import { checksum } from "../../markdown/checksum.ts"
import { BasicTool } from "../cards/BasicTool.tsx"
import { DiagnosticsDisplay, getDiagnostics } from "../cards/Diagnostics.tsx"
import { ToolFileAccordion } from "../changes/FileAccordion.tsx"
import { useFileComponent } from "../changes/FileComponent.tsx"
import { isPending } from "../parts/isPending.ts"
import { ToolRegistry, type ToolRendererProps } from "../parts/ToolRegistry.ts"
import { FileTrigger } from "./FileTrigger.tsx"
import { textIn } from "./inputFields.ts"

function WriteTool(props: ToolRendererProps) {
  const { component } = useFileComponent()
  const path = () => textIn(props.input["filePath"])
  const contents = () => textIn(props.input["content"])
  // The accordion needs both a path and a text. A call that writes an empty file therefore shows
  // just the trigger and any diagnostics. The cacheKey is derived from the contents, so changed
  // text comes with a new key even though the name stays the same.
  return (
    <div data-component="write-tool">
      <BasicTool
        {...props}
        defer={props.deferContent !== false}
        trigger={
          <FileTrigger
            component="write-trigger"
            title="ui.messagePart.title.write"
            path={path()}
            isPending={isPending(props.status)}
          />
        }
      >
        <Show when={contents() && path()}>
          <ToolFileAccordion path={path()}>
            <div data-component="write-content">
              <Dynamic
                component={component}
                mode="text"
                file={{ name: path(), contents: contents(), cacheKey: checksum(contents()) }}
                overflow="scroll"
                onRendered={props.onContentRendered}
              />
            </div>
          </ToolFileAccordion>
        </Show>
        <DiagnosticsDisplay diagnostics={getDiagnostics(props.metadata["diagnostics"], path())} />
      </BasicTool>
    </div>
  )
}

ToolRegistry.register({ name: "write", render: WriteTool })
