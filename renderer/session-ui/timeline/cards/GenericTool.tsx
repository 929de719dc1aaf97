/*
 * Shows any tool call as a single line made of the tool's name, one telling argument and a few
 * others. It passes no children to BasicTool, so the card can't be opened.
 */
import { useI18n } from "../../kit/I18n.tsx"
import type { ToolInput, ToolRendererProps } from "../parts/ToolRegistry.ts"
import { BasicTool } from "./BasicTool.tsx"

/**
 * The order is the priority. Given query "a", path "b" and limit 5, the label is "a" and the
 * arguments are limit=5: path is left out of both.
 */
const labelFields = ["description", "query", "url", "filePath", "path", "pattern", "name"]
/**
 * Counted after objects, lists and null have been dropped.
 */
const mostArguments = 3

/** What the call is about. */
export const label = (input: ToolInput | undefined): string | undefined =>
  labelFields.map((field) => input?.[field]).find((value): value is string => typeof value === "string" && value !== "")

/** The first of its other arguments. */
export const args = (input: ToolInput | undefined): readonly string[] =>
  Object.entries(input ?? {})
    .filter(([key, value]) => !labelFields.includes(key) && ["string", "number", "boolean"].includes(typeof value))
    .slice(0, mostArguments)
    .map(([key, value]) => `${key}=${value}`)

type GenericToolProps = Pick<ToolRendererProps, "tool" | "input" | "status" | "hideDetails">

/** A call of a tool that has no card of its own. */
export function GenericTool(props: GenericToolProps) {
  const { t } = useI18n()
  return (
    <BasicTool
      status={props.status}
      hideDetails={props.hideDetails}
      trigger={{
        title: t("ui.basicTool.called", { tool: props.tool }),
        subtitle: label(props.input),
        args: args(props.input),
      }}
    />
  )
}
