import { useI18n } from "../../kit/I18n.tsx"

/** A line across the timeline, with a few words on it. */
export function MessageDivider(props: { readonly label: string }) {
  return (
    <div data-component="compaction-part">
      <div data-slot="compaction-part-divider">
        <span data-slot="compaction-part-line" />
        <span data-slot="compaction-part-label">{props.label}</span>
        <span data-slot="compaction-part-line" />
      </div>
    </div>
  )
}

/** From here on, the model knows only a summary of what was said before. */
export function CompactionPartDisplay() {
  const { t } = useI18n()
  return <MessageDivider label={t("ui.messagePart.compaction")} />
}
