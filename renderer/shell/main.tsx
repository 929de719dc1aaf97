import { render } from "@solidjs/web"
import "../styles/index.css"
import { VanteloDesktopRoot } from "./VanteloDesktopRoot.tsx"
import { VanteloRendererBoundary } from "./VanteloRendererBoundary.tsx"

render(
  () => (
    <VanteloRendererBoundary>
      <VanteloDesktopRoot />
    </VanteloRendererBoundary>
  ),
  document.getElementById("root")!,
)
