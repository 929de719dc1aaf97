/** What a component of the kit takes for the classes of its root element. Solid merges both in one `class`. */
export interface ClassProps {
  readonly class?: string | undefined
  readonly classList?: Readonly<Record<string, boolean | undefined>> | undefined
}
