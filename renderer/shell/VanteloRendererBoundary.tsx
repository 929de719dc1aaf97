import { Errored } from "solid-js"
import type { JSX } from "@solidjs/web"
import { isChinese } from "./localisation/VanteloTranslator.ts"

/** Shows its content, and the recovery screen in its place once the content has failed. */
export function VanteloRendererBoundary(props: { readonly children: JSX.Element }) {
  return <Errored fallback={() => <RendererRecoveryScreen />}>{props.children}</Errored>
}

/** Its texts depend on nothing that could have caused the failure: not on the translator, not on the stored choice. */
function RendererRecoveryScreen() {
  const [heading, advice] = isChinese(navigator.language)
    ? ["界面暂时无法继续", "请关闭窗口，然后重新打开 Vantelo。"]
    : ["The interface cannot continue", "Close this window, then open Vantelo again."]
  return (
    <div class="recovery" role="alert">
      <h1>{heading}</h1>
      <p>{advice}</p>
    </div>
  )
}
