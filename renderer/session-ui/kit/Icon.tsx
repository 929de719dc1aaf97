import { omit, onSettled } from "solid-js"
import type { JSX } from "@solidjs/web"
import type { ClassProps } from "./ClassProps.ts"
import { icons } from "./icons.ts"
import { spriteInserter } from "./SvgSprite.ts"

export type IconName = keyof typeof icons
export type IconSize = "small" | "normal" | "medium" | "large"

export interface IconProps extends Omit<JSX.SvgSVGAttributes<SVGSVGElement>, "class">, ClassProps {
  readonly name: IconName
  readonly size?: IconSize | undefined
}

const smallBoxed: ReadonlySet<string> = new Set(["magnifying-glass", "arrow-undo-down", "subagent"])
const directional: ReadonlySet<string> = new Set(["arrow-left", "arrow-right", "chevron-left", "chevron-right"])

const symbolId = (name: string) => `tessaret-icon-${name}`
const viewBox = (name: string) => (smallBoxed.has(name) ? "0 0 16 16" : "0 0 20 20")

export const ensureSprite = spriteInserter("tessaret-icon-sprite", () =>
  Object.entries(icons).map(([name, body]) => ({ id: symbolId(name), viewBox: viewBox(name), body })),
)

/** A line icon in a square of its own, tinted by the text around it or by `--icon-base`. */
export function Icon(props: IconProps) {
  const rest = omit(props, "name", "size", "class", "classList")
  onSettled(ensureSprite)
  return (
    <div
      data-component="icon"
      data-size={props.size ?? "normal"}
      data-directional={directional.has(props.name) ? "true" : undefined}
    >
      <svg
        {...rest}
        data-slot="icon-svg"
        class={[props.class, props.classList]}
        fill="none"
        viewBox={viewBox(props.name)}
        aria-hidden="true"
      >
        <use href={`#${symbolId(props.name)}`} />
      </svg>
    </div>
  )
}
