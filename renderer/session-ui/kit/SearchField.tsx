import { Icon } from "./Icon.tsx"

interface SearchFieldProps {
  readonly class: string
  readonly label: string
  /** What can be sought, if the label doesn't say it. */
  readonly placeholder?: string | undefined
  readonly value: string
  readonly onInput: (text: string) => void
}

export function SearchField(props: SearchFieldProps) {
  return (
    <label class={["input input-box", props.class]}>
      <Icon name="magnifying-glass" />
      <input
        type="search"
        aria-label={props.label}
        placeholder={props.placeholder ?? props.label}
        value={props.value}
        onInput={(event) => props.onInput(event.currentTarget.value)}
      />
    </label>
  )
}
