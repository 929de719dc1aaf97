/**
 * The languages that the user reads, best first, such as "zh-CN". Linux names them in the environment, while browsers
 * there only know those that they have texts for. Elsewhere the system's texts and the browser's go together, and the
 * list is empty.
 */
export const systemLanguages = (env = process.env, platform = process.platform): readonly string[] => {
  if (platform === "win32" || platform === "darwin") return []
  const locale = env["LC_ALL"] || env["LC_MESSAGES"] || env["LANG"] || ""
  // Who chose no language has no list of them either.
  if (toTag(locale) === undefined) return []
  const names = [...(env["LANGUAGE"] ?? "").split(":"), locale]
  return [...new Set(names.flatMap((name) => toTag(name) ?? []))]
}

/** Of "zh_CN.UTF-8" or "ca_ES@valencia", what other programs understand. "C" and "POSIX" are no languages. */
const toTag = (locale: string): string | undefined => {
  const [name = ""] = locale.split(/[.@]/)
  return /^[a-z]{2,3}(_[A-Za-z]+)*$/.test(name) ? name.replaceAll("_", "-") : undefined
}
