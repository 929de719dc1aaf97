/** What a table holds under a name from outside, which may be "constructor". */
export const own = <A>(table: Readonly<Record<string, A>> | undefined, name: string): A | undefined =>
  table && Object.hasOwn(table, name) ? table[name] : undefined
