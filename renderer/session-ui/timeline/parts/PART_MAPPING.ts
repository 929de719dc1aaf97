import type { Component } from "solid-js"
import { CompactionPartDisplay } from "./MessageDivider.tsx"
import type { PartProps } from "./PartProps.ts"
import { ReasoningPartDisplay } from "./ReasoningPartDisplay.tsx"
import { TextPartDisplay } from "./TextPartDisplay.tsx"
import { ToolPartDisplay } from "./ToolPartDisplay.tsx"

/** How each kind of part is drawn. Those that are missing aren't drawn at all. */
export const PART_MAPPING: Readonly<Record<string, Component<PartProps<any>>>> = {
  tool: ToolPartDisplay,
  compaction: CompactionPartDisplay,
  text: TextPartDisplay,
  reasoning: ReasoningPartDisplay,
}
