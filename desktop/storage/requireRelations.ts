/** What must hold between the records of one save, each rule with the failure when it doesn't. */
export type Relations<Input> = ReadonlyArray<readonly [failure: string, holds: (input: Input) => boolean]>

/** Fails with the first rule that the records break. */
export const requireRelations = <Input>(relations: Relations<Input>, input: Input): void => {
  const broken = relations.find(([, holds]) => !holds(input))
  if (broken) throw new Error(broken[0])
}
