const withSlashes = (path: string) => path.replaceAll("\\", "/")

const withoutLastSlash = (path: string) => path.replace(/\/$/, "")

/** All that stands between these two, read in one pass however the text is made. */
const between = (text: string, start: RegExp, end: string) =>
  text
    .split(start)
    .slice(1)
    .flatMap((rest) => (rest.includes(end) ? [rest.slice(0, rest.indexOf(end))] : []))

const withoutComments = (text: string) => {
  const [first = "", ...commented] = text.split("<!--")
  return first + commented.map((rest) => (rest.includes("-->") ? rest.slice(rest.indexOf("-->") + 3) : "")).join("")
}

/** Whether a Maven project names the folder as one of its modules. */
export const isModuleOf = (pomContent: string, modulePath: string): boolean => {
  const wanted = withoutLastSlash(withSlashes(modulePath))
  if (wanted === "") return false
  return between(pomContent, /<modules(?:\s[^<>]*)?>/, "</modules>")
    .flatMap((modules) => between(withoutComments(modules), /<module>/, "</module>"))
    .some((name) => !name.includes("<") && withoutLastSlash(withSlashes(name.trim()).replace(/^\.\//, "")) === wanted)
}
