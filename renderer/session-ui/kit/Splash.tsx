import type { JSX } from "@solidjs/web"

/** The logo mark: a page with a block in it. */
export function Splash(props: { readonly class?: string; readonly ref?: JSX.Ref<SVGSVGElement> }) {
  return (
    <svg ref={props.ref} data-component="logo-splash" class={props.class} viewBox="0 0 80 100" fill="none">
      <path
        fill="var(--icon-strong-base)"
        fill-rule="evenodd"
        d="M6 0h68a6 6 0 0 1 6 6v88a6 6 0 0 1-6 6H6a6 6 0 0 1-6-6V6a6 6 0 0 1 6-6Zm8 14v72h52V14H14Z"
      />
      <path fill="var(--icon-base)" d="M24 50h32v26H24z" />
    </svg>
  )
}
