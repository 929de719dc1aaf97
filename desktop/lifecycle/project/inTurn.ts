const queues = new Map<string, Promise<unknown>>()

/** Lets what concerns one project happen in the order in which it was asked for. The key is the project's id or folder. */
export const inTurn = <Result>(key: string, work: () => Promise<Result>): Promise<Result> => {
  const before = queues.get(key) ?? Promise.resolve()
  const result = before.then(work, work)
  const settled = result.then(
    () => {},
    () => {},
  )
  queues.set(key, settled)
  void settled.then(() => queues.get(key) === settled && queues.delete(key))
  return result
}
