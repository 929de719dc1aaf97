/** What a request's address says. It may be anything that a client can write, so nothing here fails. */

export const pathOf = (url: string): string => url.split(/[?#]/, 1)[0] ?? ""

export const searchParamsOf = (url: string): URLSearchParams => {
  const start = url.indexOf("?")
  return new URLSearchParams(start < 0 ? "" : url.slice(start + 1).split("#", 1)[0])
}
