import { Errored } from "solid-js"
import type { JSX } from "@solidjs/web"
import { RendererRecoveryScreen } from "./RendererRecoveryScreen.tsx"

interface BoundaryProps {
  readonly version: string | undefined
  readonly children: JSX.Element
}

/** Shows its content, and the recovery screen in its place once the content has failed. */
export function VanteloRendererBoundary(props: BoundaryProps) {
  return (
    <Errored fallback={(error) => <RendererRecoveryScreen error={error()} version={props.version} />}>
      {props.children}
    </Errored>
  )
}
