import type { DesignDirection, FinalConfirmPayload } from "./confirmUiDesign.ts"
import { readLocalized } from "./localizedText.ts"
import {
  findTemplateAdaptation,
  templateAdaptationBehavior,
  type TemplateAdaptationPolicy,
} from "./templateAdaptation.ts"

/** What the final answer says of the design: everything that changes when its user chooses another direction. */
export type DesignChoice = Pick<
  FinalConfirmPayload,
  | "mode"
  | "mode_behavior"
  | "visual_style"
  | "visual_style_behavior"
  | "color"
  | "icons"
  | "typography"
  | "image_strategy"
>

/** What the choice depends on, and doesn't change. */
export interface DesignConditions {
  readonly primary_language: string
  readonly template_application?: string | undefined
  readonly image_usage: FinalConfirmPayload["image_usage"]
  readonly sizes: FinalConfirmPayload["typography"]["sizes"]
}

/** Tells the agent to keep to the colours of the installed template, whatever else it brings. */
const templateColourRule = "严格继承项目内已安装模板的配色，不使用通用方向色板。"

/** The policy that a direction stands for, where a template governs the design. */
export const adaptationOf = (
  { template_application }: Pick<DesignConditions, "template_application">,
  { id }: Pick<DesignDirection, "id">,
): TemplateAdaptationPolicy | undefined => (template_application ? findTemplateAdaptation(id) : undefined)

export const canonicalImageStrategy = (
  strategy: DesignDirection["image_strategy"],
  language: string,
): NonNullable<FinalConfirmPayload["image_strategy"]> => ({
  rendering: strategy.rendering,
  name: readLocalized(strategy, "name", language),
  visual: readLocalized(strategy, "visual", language),
  mood: readLocalized(strategy, "mood", language),
  behavior: readLocalized(strategy, "behavior", language),
})

export const designChoiceOf = (direction: DesignDirection, conditions: DesignConditions): DesignChoice => {
  const { primary_language: language, template_application, image_usage, sizes } = conditions
  const policy = adaptationOf(conditions, direction)
  return {
    mode: direction.mode,
    mode_behavior: policy ? templateAdaptationBehavior(policy) : readLocalized(direction, "mode_behavior", language),
    visual_style: direction.visual_style,
    visual_style_behavior: readLocalized(direction, "visual_style_behavior", language),
    color: template_application ? { name: "custom", custom: templateColourRule } : direction.color,
    icons: direction.icons,
    typography: { ...direction.typography, sizes },
    ...(image_usage.includes("ai") && {
      image_strategy: canonicalImageStrategy(direction.image_strategy, language),
    }),
  }
}
