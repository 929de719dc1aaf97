import { type TemplateAssetKind, templateAssetKindSchema } from "@vantelo/contracts/projectTemplate"

/** What a template says about design stands in `design_spec.md`, or in one such file for each kind of template. */

export const DESIGN_SPEC = "design_spec.md"

const qualified = new RegExp(`^design_spec\\.(${templateAssetKindSchema.options.join("|")})\\.[^/]+\\.md$`)

/** The kind that the file's name tells, as in `design_spec.deck.plain.md`. */
export const kindOfDesignSpec = (name: string) => qualified.exec(name)?.[1] as TemplateAssetKind | undefined

export const isDesignSpec = (name: string) => name.startsWith("design_spec.")
