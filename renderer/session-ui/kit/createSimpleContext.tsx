import { createContext, Show, useContext, type Component } from "solid-js"
import type { JSX } from "@solidjs/web"

interface SimpleContextInput<Value, Props extends object> {
  /** For the error that somebody sees who uses the context outside of its provider. */
  readonly name: string
  readonly init: (props: Props) => Value
  /** Whether the children wait until the value is `ready`. They do unless this is false. */
  readonly gate?: boolean
}

type Ready = { readonly ready?: boolean | (() => boolean) }

const isReady = (value: unknown) => {
  const ready = (value as Ready | undefined)?.ready
  return ready === undefined || (typeof ready === "function" ? ready() : ready)
}

/** Makes a context together with the component that provides it and the function that reads it. */
export const createSimpleContext = <Value, Props extends object = object>(input: SimpleContextInput<Value, Props>) => {
  const context = createContext<Value | null>(null)

  const provider: Component<Props & { readonly children?: JSX.Element }> = (props) => {
    const value = input.init(props)
    const Provide = context
    return (
      <Show when={input.gate === false || isReady(value)}>
        <Provide value={value}>{props.children}</Provide>
      </Show>
    )
  }
  const use = (): Value => {
    const value = useContext(context)
    if (!value) throw new Error(`${input.name} context must be used within a context provider`)
    return value
  }
  return { provider, use }
}
