import { Button } from "../../session-ui/kit/Button.tsx"
import { Icon } from "../../session-ui/kit/Icon.tsx"

interface ReadyCardProps {
  readonly title: string
  readonly description: string
  readonly actionLabel: string
  readonly disabled?: boolean
  readonly onAction: () => void
}

/** The deck is done, and what to do with it. */
export function ExistingPptxReadyCard(props: ReadyCardProps) {
  return (
    <section class="deck-card deck-card--ready">
      <Icon name="circle-check" />
      <h2>{props.title}</h2>
      <p>{props.description}</p>
      <Button primary disabled={props.disabled} onClick={() => props.onAction()}>
        {props.actionLabel}
      </Button>
    </section>
  )
}
