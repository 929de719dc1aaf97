/** The text of a template with a line about its origin: below the heading, else below the front matter, else on top. */
export const installedSpec = (spec: string, origin: string): string => {
  const lines = spec.split("\n")
  const heading = lines.findIndex((line) => line.startsWith("# "))
  const frontMatterEnd = lines.findIndex((line, index) => index > 0 && line.trim() === "---")
  const place = (heading >= 0 ? heading : frontMatterEnd) + 1
  return lines.toSpliced(place, 0, "", `> **Installed from**: \`${origin}\``).join("\n")
}
