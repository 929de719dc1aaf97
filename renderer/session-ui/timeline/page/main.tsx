import { Errored, Show } from "solid-js"
import { render } from "@solidjs/web"
import { I18nProvider, useI18n } from "../../kit/I18n.tsx"
import "./page.css"
import "virtual:theme-colors.css"
import { usePageTexts } from "./pageTexts.ts"
import { SessionPage } from "./SessionPage.tsx"

const sessionID = /^\/view\/([^/]+)\/?$/.exec(location.pathname)?.[1]

function Page() {
  const text = usePageTexts()
  const { locale } = useI18n()
  return (
    <div lang={locale()}>
      <Show when={sessionID} fallback={<p data-component="page-state">{text("unnamed")}</p>}>
        {(id) => <SessionPage baseUrl={location.origin} sessionID={id()} />}
      </Show>
    </div>
  )
}

render(
  () => (
    <Errored fallback={(error) => <p data-component="turn-error">{String(error())}</p>}>
      <I18nProvider>
        <Page />
      </I18nProvider>
    </Errored>
  ),
  document.getElementById("root")!,
)
