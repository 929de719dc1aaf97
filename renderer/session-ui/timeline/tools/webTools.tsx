import { Show } from "solid-js"
import { useI18n } from "../../kit/I18n.tsx"
import { Icon } from "../../kit/Icon.tsx"
import { TextShimmer } from "../../kit/TextShimmer.tsx"
import { BasicTool } from "../cards/BasicTool.tsx"
import { ExaOutput, urls } from "../cards/ExaOutput.tsx"
import { isPending } from "../parts/isPending.ts"
import { webSearchProviderLabel } from "../parts/toolLabels.ts"
import { ToolRegistry, type ToolRendererProps } from "../parts/ToolRegistry.ts"
import { textIn } from "./inputFields.ts"

/** The model wrote the address, so only one of the web becomes a link. */
const isWebAddress = (address: string) => /^https?:\/\//i.test(address) && URL.canParse(address)

function WebFetchTool(props: ToolRendererProps) {
  const { t } = useI18n()
  const url = () => (isPending(props.status) ? "" : textIn(props.input["url"]))
  return (
    <BasicTool
      {...props}
      hideDetails
      trigger={
        <>
          <div data-slot="basic-tool-tool-info-structured">
            <div data-slot="basic-tool-tool-info-main">
              <span data-slot="basic-tool-tool-title">
                <TextShimmer text={t("ui.tool.webfetch")} active={isPending(props.status)} />
              </span>
              <Show when={isWebAddress(url())} fallback={<span data-slot="basic-tool-tool-subtitle">{url()}</span>}>
                <a
                  data-slot="basic-tool-tool-subtitle"
                  class="clickable subagent-link"
                  href={url()}
                  target="_blank"
                  rel="noopener noreferrer"
                  onClick={(event) => event.stopPropagation()}
                >
                  {url()}
                </a>
              </Show>
            </div>
          </div>
          <Show when={isWebAddress(url())}>
            <div data-component="tool-action">
              <Icon name="square-arrow-top-right" size="small" />
            </div>
          </Show>
        </>
      }
    />
  )
}

function WebSearchTool(props: ToolRendererProps) {
  const { t } = useI18n()
  return (
    <BasicTool
      {...props}
      trigger={{
        title: webSearchProviderLabel(props.metadata["provider"], t),
        subtitle: textIn(props.input["query"]),
        subtitleClass: "exa-tool-query",
      }}
    >
      <Show when={urls(props.output).length > 0}>
        <ExaOutput output={props.output} />
      </Show>
    </BasicTool>
  )
}

ToolRegistry.register({ name: "webfetch", render: WebFetchTool })
ToolRegistry.register({ name: "websearch", render: WebSearchTool })
