import { For } from "solid-js"

/** Slides without content, each with two lines of text below. */
export function CoverSkeletons(props: { readonly count: number }) {
  return (
    <For each={Array.from({ length: props.count })}>
      {() => (
        <div class="project-skeleton">
          <i class="project-skeleton__cover" />
          <i class="skeleton" />
          <i class="skeleton" />
        </div>
      )}
    </For>
  )
}
