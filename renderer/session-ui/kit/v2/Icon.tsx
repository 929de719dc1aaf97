import { createMemo, omit, onSettled } from "solid-js"
import type { JSX } from "@solidjs/web"
import { spriteInserter } from "../SvgSprite.ts"
import { icons } from "./icons.ts"

export type IconName = keyof typeof icons

export interface IconProps extends JSX.SvgSVGAttributes<SVGSVGElement> {
  readonly name: IconName
  readonly size?: "small" | "normal" | "large" | undefined
}

const fallback: IconName = "plus"
const pixels = { small: 14, normal: 16, large: 20 }

const symbolId = (name: IconName) => `tessaret-v2-icon-${name}`

export const ensureSprite = spriteInserter("tessaret-v2-icon-sprite", () =>
  (Object.keys(icons) as IconName[]).map((name) => ({ id: symbolId(name), ...icons[name] })),
)

/** A line icon of the newer set: the drawing alone, at a fixed size. A name that the set lacks draws a plus. */
export function Icon(props: IconProps) {
  const rest = omit(props, "name", "size")
  const name = createMemo(() => (Object.hasOwn(icons, props.name) ? props.name : fallback))
  const size = () => pixels[props.size ?? "normal"] ?? pixels.normal
  onSettled(ensureSprite)
  return (
    <svg
      aria-hidden="true"
      {...rest}
      data-slot="icon-svg"
      width={size()}
      height={size()}
      viewBox={icons[name()].viewBox}
      fill="none"
    >
      <use href={`#${symbolId(name())}`} />
    </svg>
  )
}
