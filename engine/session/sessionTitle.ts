/** The titles that sessions have until someone or something finds a better one. */

export const parentTitlePrefix = "New session - "
export const childTitlePrefix = "Child session - "

const defaultTitle = new RegExp(
  `^(${parentTitlePrefix}|${childTitlePrefix})\\d{4}-\\d{2}-\\d{2}T\\d{2}:\\d{2}:\\d{2}\\.\\d{3}Z$`,
)

export const isDefaultTitle = (title: string): boolean => defaultTitle.test(title)

export const defaultTitleAt = (time: number, isChild: boolean): string =>
  (isChild ? childTitlePrefix : parentTitlePrefix) + new Date(time).toISOString()

/** Copies are numbered. */
export const forkedTitle = (title: string): string => {
  const [, original = title, copies = "0"] = /^(.+) \(fork #(\d+)\)$/s.exec(title) ?? []
  return `${original} (fork #${Number(copies) + 1})`
}
