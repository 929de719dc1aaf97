import type { JSX } from "@solidjs/web"

interface PageHeadProps {
  readonly title: string
  readonly description: string
  /** The one thing that most people come for. */
  readonly children?: JSX.Element
}

/** The first lines of a page in the sheet; the element around it has the class `page`. */
export function PageHead(props: PageHeadProps) {
  return (
    <header class="page__head">
      <div>
        <h1>{props.title}</h1>
        <p>{props.description}</p>
      </div>
      {props.children}
    </header>
  )
}
