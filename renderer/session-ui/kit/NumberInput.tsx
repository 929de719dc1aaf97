import { createEffect, omit } from "solid-js"
import type { JSX } from "@solidjs/web"

interface NumberInputProps extends Omit<
  JSX.InputHTMLAttributes<HTMLInputElement>,
  "type" | "step" | "value" | "onInput"
> {
  /** Nothing for an empty field. */
  readonly number: number | null
  readonly onWrite: (number: number | null) => void
}

/** A field for figures of any kind, also negative and broken ones. */
export function NumberInput(props: NumberInputProps) {
  const rest = omit(props, "number", "onWrite")
  let input!: HTMLInputElement
  // While somebody types "-0.5" the field holds no number or another one; writing that back would take signs away.
  createEffect(
    () => props.number ?? Number.NaN,
    (number) => {
      if (!Object.is(input.valueAsNumber, number)) input.valueAsNumber = number
    },
  )
  return (
    <input
      {...rest}
      ref={input}
      type="number"
      step="any"
      onInput={({ currentTarget: { valueAsNumber } }) =>
        props.onWrite(Number.isNaN(valueAsNumber) ? null : valueAsNumber)
      }
    />
  )
}
