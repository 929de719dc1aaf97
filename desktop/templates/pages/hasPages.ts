import type { TemplateAssetKind } from "@vantelo/contracts/projectTemplate"

/** Whether slides can follow a template of the kind. A brand or a style has colours and fonts only. */
export const hasPages = (kind: TemplateAssetKind): boolean => kind === "layout" || kind === "deck"
