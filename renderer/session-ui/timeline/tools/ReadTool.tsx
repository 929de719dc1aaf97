/*
 * Draws a read call as a card with the file's name, offset and limit, and registers it under
 * "read". Below it comes one line for each path that the metadata lists as loaded.
 */
import { For } from "solid-js"
import { useI18n } from "../../kit/I18n.tsx"
import { Icon } from "../../kit/Icon.tsx"
import { BasicTool } from "../cards/BasicTool.tsx"
import { relativizeProjectPath } from "../cards/projectPaths.ts"
import { useData } from "../data/Data.tsx"
import { getFilename } from "../data/paths.ts"
import { ToolRegistry, type ToolRendererProps } from "../parts/ToolRegistry.ts"
import { argument, listIn, textIn } from "./inputFields.ts"

function ReadTool(props: ToolRendererProps) {
  const { t } = useI18n()
  const data = useData()
  // Empty until the call has completed. Entries that are not strings are dropped, because the
  // metadata is unchecked and a path is needed below.
  const loaded = () => {
    if (props.status !== "completed") return []
    return listIn(props.metadata["loaded"]).filter((path) => typeof path === "string")
  }
  // The loaded files are siblings of the card, not its content, so they do not depend on its being
  // open.
  return (
    <>
      <BasicTool
        {...props}
        trigger={{
          title: t("ui.tool.read"),
          subtitle: getFilename(textIn(props.input["filePath"])),
          args: [...argument("offset", props.input["offset"]), ...argument("limit", props.input["limit"])],
        }}
      />
      <For each={loaded()}>
        {(path) => (
          <div data-component="tool-loaded-file">
            <Icon name="enter" size="small" />
            <span>{`${t("ui.tool.loaded")} ${relativizeProjectPath(path, data.directory)}`}</span>
          </div>
        )}
      </For>
    </>
  )
}

ToolRegistry.register({ name: "read", render: ReadTool })
