import { createSignal, Match, onSettled, Switch } from "solid-js"
import { buildVersion } from "./buildVersion.ts"
import { LoadingSplash } from "./LoadingSplash.tsx"
import { RendererRecoveryScreen } from "./RendererRecoveryScreen.tsx"
import { VanteloDesktopRoot } from "./VanteloDesktopRoot.tsx"
import { VanteloRendererBoundary } from "./VanteloRendererBoundary.tsx"

type Identity = { readonly id: string | undefined } | { readonly error: unknown }

/** Asks the main process which window this is. A window that gets no answer can't work, and says so. */
const identify = async (): Promise<Identity> => {
  try {
    return { id: await window.api.getWindowID?.() }
  } catch (error) {
    return { error }
  }
}

/** The whole window: the splash until it knows which window it is, then the interface. */
export function VanteloWindow() {
  const [identity, setIdentity] = createSignal<Identity>()
  onSettled(() => void identify().then(setIdentity))
  const failure = () => {
    const known = identity()
    return known && "error" in known ? known : undefined
  }
  return (
    <Switch fallback={<LoadingSplash />}>
      <Match when={failure()}>
        {(known) => <RendererRecoveryScreen error={known().error} version={buildVersion} />}
      </Match>
      <Match when={identity()}>
        <VanteloRendererBoundary version={buildVersion}>
          <VanteloDesktopRoot />
        </VanteloRendererBoundary>
      </Match>
    </Switch>
  )
}
