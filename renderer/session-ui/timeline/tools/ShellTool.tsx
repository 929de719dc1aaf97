/*
 * Draws a shell call as a card whose content is a transcript of the command and its output, and
 * registers it under "shell". The card may be opened while the command still runs, and the
 * transcript is built from props, so it grows as output arrives.
 */
import stripAnsi from "strip-ansi"
import { Show, untrack } from "solid-js"
import { useI18n } from "../../kit/I18n.tsx"
import { TextShimmer } from "../../kit/TextShimmer.tsx"
import { TooltipV2 } from "../../kit/Tooltip.tsx"
import { Icon } from "../../kit/v2/Icon.tsx"
import { IconButtonV2 } from "../../kit/v2/IconButtonV2.tsx"
import { BasicTool } from "../cards/BasicTool.tsx"
import { createCopyState, keepFocus } from "../cards/createCopyState.ts"
import { ShellSubmessage } from "../cards/ShellSubmessage.tsx"
import { writeClipboard } from "../cards/writeClipboard.ts"
import { isPending } from "../parts/isPending.ts"
import { ToolRegistry, type ToolRendererProps } from "../parts/ToolRegistry.ts"
import { textIn } from "./inputFields.ts"
import { ScrollRegion } from "./ToolOutput.tsx"

/** The command as typed, and what has come of it so far. */
const transcript = ({ input, metadata, output }: ToolRendererProps) => {
  // The metadata's command is used only if the input has none at all; an empty string in the input
  // is kept.
  const command = textIn(input["command"] ?? metadata["command"])
  // An empty output gives way to the one in the metadata. Lone carriage returns become line breaks
  // too, so a progress line that rewrites itself shows as several lines.
  const printed = stripAnsi(output || textIn(metadata["output"])).replace(/\r\n?/g, "\n")
  // `ls` that printed `a.txt` gives `$ ls`, a blank line and `a.txt`. With nothing printed, only
  // `$ ls` remains.
  return `$ ${command}${printed && `\n\n${printed}`}`
}

function ShellTool(props: ToolRendererProps) {
  const { t } = useI18n()
  // Read once, untracked: a call that was already finished when mounted does not animate its
  // command, and one seen pending keeps the flag after it ends.
  const sawPending = untrack(() => isPending(props.status))
  const command = () => textIn(props.input["command"])
  // The trigger shows the command only while the card is closed, as the transcript repeats it.
  return (
    <BasicTool
      {...props}
      allowOpenWhilePending
      trigger={(open: () => boolean) => (
        <div data-slot="basic-tool-tool-info-structured">
          <div data-slot="basic-tool-tool-info-main">
            <span data-slot="basic-tool-tool-title">
              <TextShimmer text={t("ui.tool.shell")} active={isPending(props.status)} />
            </span>
            <Show when={!open() && command()}>
              <ShellSubmessage text={command()} animate={sawPending} />
            </Show>
          </div>
        </div>
      )}
    >
      <Transcript text={transcript(props)} />
    </BasicTool>
  )
}

/**
 * The button copies exactly the text on display, prompt sign included. One label serves both
 * tooltip and aria-label, so they change together after copying.
 */
function Transcript(props: { readonly text: string }) {
  const { t } = useI18n()
  const { copied, copy } = createCopyState(writeClipboard)
  const label = () => t(copied() ? "ui.message.copied" : "ui.message.copy")
  return (
    <div data-component="bash-output" dir="ltr">
      <div data-slot="bash-copy">
        <TooltipV2 value={label()} placement="top">
          <IconButtonV2
            size="normal"
            variant="ghost-muted"
            aria-label={label()}
            icon={<Icon name={copied() ? "check" : "outline-copy"} size="small" />}
            onMouseDown={keepFocus}
            onClick={() => void copy(props.text)}
          />
        </TooltipV2>
      </div>
      <ScrollRegion slot="bash-scroll">
        <pre data-slot="bash-pre">
          <code>{props.text}</code>
        </pre>
      </ScrollRegion>
    </div>
  )
}

ToolRegistry.register({ name: "shell", render: ShellTool })
