import { createMemo, createUniqueId, omit, Show } from "solid-js"
import type { JSX } from "@solidjs/web"
import { chooseIconName, type FileKind } from "./chooseIconName.ts"
import type { ClassProps } from "./ClassProps.ts"

interface FileIconProps extends Omit<JSX.SvgSVGAttributes<SVGSVGElement>, "class">, ClassProps {
  readonly node: { readonly path: string; readonly type: FileKind }
  /** Shows a folder as open. */
  readonly expanded?: boolean | undefined
  /** Shows only its shape, in the colour of the text around it. */
  readonly mono?: boolean | undefined
}

const sprite = new URL("./file-icons.svg", import.meta.url).href

/** What kind of file or folder a path names. */
export function FileIcon(props: FileIconProps) {
  const rest = omit(props, "node", "expanded", "mono", "class", "classList")
  const mask = `file-icon-mono-${createUniqueId()}`
  const href = createMemo(() => `${sprite}#${chooseIconName(props.node.path, props.node.type, props.expanded)}`)
  return (
    <svg {...rest} data-component="file-icon" class={[props.class, props.classList]}>
      <Show when={props.mono} fallback={<use href={href()} />}>
        <defs>
          <mask id={mask} mask-type="alpha">
            <use href={href()} />
          </mask>
        </defs>
        <rect width="100%" height="100%" fill="currentColor" mask={`url(#${mask})`} />
      </Show>
    </svg>
  )
}
