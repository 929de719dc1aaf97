import type { JSX } from "@solidjs/web"
import { For, Show } from "solid-js"
import type { VanteloTemplates } from "../../bridge/VanteloBridge.ts"
import { createSlidePictures, loadTemplatePicturesFrom } from "../../pages/shared/createSlidePictures.ts"

interface DrawnPagesProps {
  readonly draftId: string
  readonly templates: VanteloTemplates
  /** Stands there while no page is drawn. */
  readonly fallback: JSX.Element
}

/** The pages that a template in the making has, the first one large. */
export function DrawnPages(props: DrawnPagesProps) {
  const pages = createSlidePictures(
    () => () => loadTemplatePicturesFrom(props.templates)(props.draftId),
    () => 1,
  )
  return (
    <Show when={pages().size > 0} fallback={props.fallback}>
      <ol class="drawn-pages">
        <For each={[...pages().values()]}>
          {(picture) => (
            <li>
              <img src={picture} alt="" draggable="false" />
            </li>
          )}
        </For>
      </ol>
    </Show>
  )
}
