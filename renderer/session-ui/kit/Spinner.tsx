import { For, omit } from "solid-js"
import type { JSX } from "@solidjs/web"
import type { ClassProps } from "./ClassProps.ts"

interface SpinnerProps extends Omit<JSX.SvgSVGAttributes<SVGSVGElement>, "class">, ClassProps {}

const outerIndices = new Set([1, 2, 4, 7, 8, 11, 13, 14])
const cornerIndices = new Set([0, 3, 12, 15])

/** Made once, so that all spinners of a page twinkle in step. */
const squares = Array.from({ length: 16 }, (_, id) => ({
  x: (id % 4) * 4,
  y: Math.floor(id / 4) * 4,
  delay: Math.random() * 1.5,
  duration: 1 + Math.random(),
  outer: outerIndices.has(id),
  corner: cornerIndices.has(id),
}))

type Square = (typeof squares)[number]

const styleOf = ({ corner, outer, duration, delay }: Square): JSX.CSSProperties =>
  corner
    ? { opacity: 0 }
    : {
        animation: `${outer ? "pulse-opacity-dim" : "pulse-opacity"} ${duration}s ease-in-out infinite`,
        "animation-fill-mode": "both",
        "animation-delay": `${delay}s`,
      }

/** Somebody is at work: a round of small squares that fade in and out. */
export function Spinner(props: SpinnerProps) {
  const rest = omit(props, "class", "classList")
  return (
    <svg
      {...rest}
      class={[props.class, props.classList]}
      viewBox="0 0 15 15"
      data-component="spinner"
      fill="currentColor"
    >
      <For each={squares}>
        {(square) => <rect x={square.x} y={square.y} width="3" height="3" rx="1" style={styleOf(square)} />}
      </For>
    </svg>
  )
}
