import { For, omit } from "solid-js"
import type { JSX } from "@solidjs/web"
import type { ClassProps } from "../ClassProps.ts"

interface ProgressIndicatorProps extends Omit<JSX.SvgSVGAttributes<SVGSVGElement>, "class">, ClassProps {}

const [grid, dot, gap, origin] = [5, 2, 1, 1.5]

const dots = Array.from({ length: grid * grid }, (_, index) => ({
  index,
  x: origin + (index % grid) * (dot + gap),
  y: origin + Math.floor(index / grid) * (dot + gap),
}))

/** Somebody is at work, for the newer session views: a grid of dots that the stylesheet moves. */
export function SessionProgressIndicatorV2(props: ProgressIndicatorProps) {
  const rest = omit(props, "width", "height", "class", "classList", "aria-hidden")
  return (
    <svg
      {...rest}
      width={props.width ?? 16}
      height={props.height ?? 16}
      class={[props.class, props.classList]}
      viewBox="0 0 16 16"
      fill="none"
      data-component="session-progress-indicator-v2"
      aria-hidden={props["aria-hidden"] ?? "true"}
    >
      <For each={dots}>{({ index, x, y }) => <rect data-dot={index} x={x} y={y} width={dot} height={dot} />}</For>
    </svg>
  )
}
