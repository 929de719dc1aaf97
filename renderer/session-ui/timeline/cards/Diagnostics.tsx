/*
 * Picks the errors for one file out of an unchecked result and lists them with their positions.
 * getDiagnostics returns an empty list for anything it can't use, and DiagnosticsDisplay then
 * draws nothing.
 */
import { For, Show } from "solid-js"
import { useI18n } from "../../kit/I18n.tsx"

/** As language servers report them. */
interface Diagnostic {
  readonly range: { readonly start: { readonly line: number; readonly character: number } }
  readonly message: string
  /**
   * An entry without a severity is not taken for an error.
   */
  readonly severity?: number
}

const mostShown = 3
const error = 1

/** The first errors that were reported for exactly this file. */
export const getDiagnostics = (byFile: unknown, filePath: string | undefined): readonly Diagnostic[] => {
  // Looks at own keys, so a path named like an inherited member, such as constructor, finds
  // nothing.
  if (typeof byFile !== "object" || !byFile || !filePath || !Object.hasOwn(byFile, filePath)) return []
  const found = (byFile as Readonly<Record<string, unknown>>)[filePath]
  if (!Array.isArray(found)) return []
  // Filtering comes first, so warnings don't use up the three places.
  return (found as readonly Diagnostic[]).filter(({ severity }) => severity === error).slice(0, mostShown)
}

export function DiagnosticsDisplay(props: { readonly diagnostics: readonly Diagnostic[] }) {
  const { t } = useI18n()
  return (
    <Show when={props.diagnostics.length > 0}>
      <div data-component="diagnostics">
        <For each={props.diagnostics}>
          {({ range, message }) => (
            <div data-slot="diagnostic">
              <span data-slot="diagnostic-label">{t("ui.messagePart.diagnostic.error")}</span>
              <span data-slot="diagnostic-location">
                [{range.start.line + 1}:{range.start.character + 1}]
              </span>
              <span data-slot="diagnostic-message">{message}</span>
            </div>
          )}
        </For>
      </div>
    </Show>
  )
}
