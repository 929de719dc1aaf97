/** Nobody can read a list in which one record is broken. So the plugin that leaves such a record behind fails. */
export const requireWhole = (isWhole: boolean, name: string): void => {
  if (!isWhole) throw new Error(`${name} lacks a field, or has a wrong value in it`)
}
