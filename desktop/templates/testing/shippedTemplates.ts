import { globSync, readFileSync } from "node:fs"
import { basename, join, relative, resolve } from "node:path"

const [pack = ""] = globSync("runtime/daz-urezid/*/skills/daz-urezid", {
  cwd: resolve(import.meta.dirname, "../../.."),
})

/** The skill pack of the sources, which tests only read. */
export const skillRoot = resolve(import.meta.dirname, "../../..", pack)

/** The folder of a template, as in `layouts/side-panel`. */
export const shippedTemplate = (name: string) => join(skillRoot, "templates", name)

/** The pages of a template, or of all templates of these kinds: `{layouts,decks}/*`. */
export const shippedPages = (template: string) =>
  globSync(`${template}/templates/*.svg`, { cwd: join(skillRoot, "templates") })
    .toSorted()
    .map((path) => ({
      template: relative("", join(path, "../..")),
      relative: basename(path),
      content: readFileSync(join(skillRoot, "templates", path), "utf8"),
    }))
