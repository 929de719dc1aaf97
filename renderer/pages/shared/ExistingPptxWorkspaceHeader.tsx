import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"

interface WorkspaceHeaderProps {
  /** Chooses the look, such as "native-fill", "beautify" or "rebuild". */
  readonly route: string
  readonly eyebrow: string
  readonly title: string
  readonly description: string
  readonly mark: string
  readonly preserveLabel: string
  readonly preserves: string
}

/** The texts of the head, which each page has under the same names. */
export const headTexts = (page: "beautify" | "nativeFill" | "standard.existingPptx", t: VanteloTranslator) => ({
  eyebrow: t(`${page}.eyebrow`),
  title: t(`${page}.title`),
  description: t(`${page}.subtitle`),
  mark: t(`${page}.mark`),
  preserveLabel: t("existingPptx.preserves.label"),
  preserves: t(`${page}.preserves`),
})

/** The head of a page that works on a deck the user has: what happens to it, and what stays as it is. */
export function ExistingPptxWorkspaceHeader(props: WorkspaceHeaderProps) {
  return (
    <header class="page__head deck-head" data-route={props.route}>
      <div>
        <p class="deck-head__eyebrow">{props.eyebrow}</p>
        <h1>{props.title}</h1>
        <p>{props.description}</p>
      </div>
      <div class="deck-head__preserves" role="note" aria-label={`${props.preserveLabel} ${props.preserves}`}>
        <span class="deck-head__mark">{props.mark}</span>
        <strong>{props.preserveLabel}</strong>
        <span>{props.preserves}</span>
      </div>
    </header>
  )
}
