/*
 * Finds web addresses in the output of a search and lists each one once as a link that opens in a
 * new window. Without any, nothing is drawn.
 */
import { For, Show } from "solid-js"

/** The addresses in a text, without the punctuation behind them. */
export const urls = (text: string | undefined): readonly string[] => {
  // Stops at white space, quotes, angle brackets and closing brackets, so an address in a Markdown
  // link ends before its bracket.
  const found = text?.match(/https?:\/\/[^\s<>"'`)\]]+/g) ?? []
  // Doubles are removed after trimming, so two that differ just by a full stop become one.
  return [...new Set(found.map(withoutPunctuation))]
}

const withoutPunctuation = (url: string) => {
  let end = url.length
  // Takes off several marks in a row: "a?!" becomes "a".
  while (end > 0 && "),.;:!?".includes(url[end - 1]!)) end -= 1
  return url.slice(0, end)
}

/** What a search on the web has found. */
export function ExaOutput(props: { readonly output?: string | undefined }) {
  const links = () => urls(props.output)
  return (
    <Show when={links().length > 0}>
      <div data-component="exa-tool-output">
        <div data-slot="exa-tool-links">
          <For each={links()}>
            {(url) => (
              <a
                data-slot="exa-tool-link"
                href={url}
                target="_blank"
                rel="noopener noreferrer"
                onClick={(event) => event.stopPropagation()}
              >
                {url}
              </a>
            )}
          </For>
        </div>
      </div>
    </Show>
  )
}
