import { Show } from "solid-js"
import { type SessionTextKey, useI18n } from "../../kit/I18n.tsx"
import { BasicTool } from "../cards/BasicTool.tsx"
import { relativizeProjectPath } from "../cards/projectPaths.ts"
import { useData } from "../data/Data.tsx"
import { ToolRegistry, type ToolInput, type ToolRendererProps } from "../parts/ToolRegistry.ts"
import { argument, textIn } from "./inputFields.ts"
import { ToolOutput } from "./ToolOutput.tsx"

/** The folder that was searched, as seen from the project's. */
const searchedFolder = (path: string, directory: string) => relativizeProjectPath(path, directory) || "/"

const createSearchTool = (title: SessionTextKey, argsOf: (input: ToolInput) => readonly string[]) =>
  function SearchTool(props: ToolRendererProps) {
    const { t } = useI18n()
    const data = useData()
    return (
      <BasicTool
        {...props}
        trigger={{
          title: t(title),
          subtitle: searchedFolder(textIn(props.input["path"]), data.directory),
          args: argsOf(props.input),
        }}
      >
        <Show when={props.output}>{(output) => <ToolOutput text={output()} />}</Show>
      </BasicTool>
    )
  }

const patternOf = ({ pattern }: ToolInput) => argument("pattern", pattern)

ToolRegistry.register({ name: "list", render: createSearchTool("ui.tool.list", () => []) })
ToolRegistry.register({ name: "glob", render: createSearchTool("ui.tool.glob", patternOf) })
ToolRegistry.register({
  name: "grep",
  render: createSearchTool("ui.tool.grep", (input) => [...patternOf(input), ...argument("include", input["include"])]),
})
