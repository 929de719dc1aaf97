import type { DesignDirection, FontChoice, Palette } from "@vantelo/contracts/confirmUiDesign"
import {
  templateAdaptationBehavior,
  templateAdaptationPolicies,
  type TemplateAdaptationPolicy,
} from "@vantelo/contracts/templateAdaptation"

/** The three ways in which a deck may look, of which the user picks one. */

/** One family for Latin letters and one for Chinese. The page names the Latin one first, or English would be set in the other. */
const font = (english: string, primary: string, generic: "sans-serif" | "serif" = "sans-serif"): FontChoice => ({
  primary,
  english,
  css: `${quoted(english)}, ${quoted(primary)}, ${generic}`,
})

const quoted = (family: string) => (family.includes(" ") ? `'${family}'` : family)

const palette = (
  ...[background, secondary_bg, primary, accent, secondary_accent, body_text]: [
    background: string,
    secondaryBackground: string,
    primary: string,
    accent: string,
    secondaryAccent: string,
    bodyText: string,
  ]
): Palette => ({ background, secondary_bg, primary, accent, secondary_accent, body_text })

const custom = { mode: "custom", visual_style: "custom" } as const
const bodySize = { body_size: 24, body_size_unit: "px" } as const

const calmFigures: DesignDirection = {
  id: "executive-clarity",
  name_en: "Calm figures",
  name_zh: "冷静的数据",
  note_en: "Conclusions first, for decisions.",
  note_zh: "结论先行，适合决策汇报。",
  ...custom,
  mode_behavior_en: "Each slide begins with its conclusion and supports it with the figures that matter.",
  mode_behavior_zh: "每页先给出结论，再用关键数据支撑。",
  visual_style_behavior_en: "White paper, dark blue, one orange that marks what matters.",
  visual_style_behavior_zh: "白底深蓝，用一抹橙色标出重点。",
  icons: "Fluent outline",
  color: { palette: palette("#FFFFFF", "#E6E9EC", "#1D2B3A", "#E0592A", "#8FA1B0", "#1D2B3A") },
  typography: { heading: font("Arial", "Microsoft YaHei"), body: font("Arial", "Microsoft YaHei"), ...bodySize },
  image_strategy: {
    name_en: "Sober pictures",
    name_zh: "克制的商务图像",
    rendering: "custom",
    visual_en: "Plain scenes from work, and diagrams",
    visual_zh: "简洁的工作场景与示意图",
    mood_en: "Professional, calm, credible",
    mood_zh: "专业、冷静、可信",
    behavior_en: "Pictures only where they help to understand the conclusion.",
    behavior_zh: "仅在有助于理解结论时使用图片。",
  },
}

const printedReport: DesignDirection = {
  id: "editorial-evidence",
  name_en: "Printed report",
  name_zh: "印刷年报",
  note_en: "A question, argued like a good article.",
  note_zh: "像深度报道一样，用引述和数据讲清问题。",
  ...custom,
  mode_behavior_en: "The slides follow one question, step by step, with quotations and figures as evidence.",
  mode_behavior_zh: "围绕议题逐步推进，以引述和数据作为论据。",
  visual_style_behavior_en: "Warm paper, wine red and serif titles, like a good annual report.",
  visual_style_behavior_zh: "暖色纸张、酒红与衬线标题，像一本好年报。",
  icons: "Geometric line",
  color: { palette: palette("#FBF7F0", "#EBE0CF", "#6B1F2A", "#C8963E", "#9DAF95", "#2B2320") },
  typography: { heading: font("Georgia", "SimSun", "serif"), body: font("Calibri", "Microsoft YaHei"), ...bodySize },
  image_strategy: {
    name_en: "Documentary pictures",
    name_zh: "纪实图像",
    rendering: "custom",
    visual_en: "Photographs of real places, and details",
    visual_zh: "真实场景的纪实照片与细节特写",
    mood_en: "Settled, true, warm",
    mood_zh: "沉稳、真实、有温度",
    behavior_en: "Pictures are evidence and belong to the text beside them.",
    behavior_zh: "图片作为论据出现，并与正文相互呼应。",
  },
}

const boldGreen: DesignDirection = {
  id: "bold-signal",
  name_en: "Bold and green",
  name_zh: "大胆的绿",
  note_en: "One statement a slide, heard in the last row.",
  note_zh: "一页一个结论，用强对比抓住注意力。",
  ...custom,
  mode_behavior_en: "Each slide makes one statement, in as few words as possible.",
  mode_behavior_zh: "每页只讲一个结论，用最少的文字表达。",
  visual_style_behavior_en: "Deep green with large titles and a light that catches the eye.",
  visual_style_behavior_zh: "深绿、大标题，加一点醒目的亮色。",
  icons: "Bold geometric",
  color: { palette: palette("#F5F7F3", "#DCE5DA", "#12352B", "#9CCB3B", "#4E8C74", "#12241E") },
  typography: { heading: font("Trebuchet MS", "SimHei"), body: font("Trebuchet MS", "Microsoft YaHei"), ...bodySize },
  image_strategy: {
    name_en: "Striking pictures",
    name_zh: "冲击力图像",
    rendering: "custom",
    visual_en: "A single subject, boldly framed, in high contrast",
    visual_zh: "主体单一、构图大胆的高对比图片",
    mood_en: "Resolute, clear, strong",
    mood_zh: "果断、鲜明、有力量",
    behavior_en: "A picture fills much of the slide and serves its one statement.",
    behavior_zh: "图片占据大面积画面，只服务于当页结论。",
  },
}

export const builtInDirections: readonly DesignDirection[] = [calmFigures, printedReport, boldGreen]

/** What remains to choose where a brand or a style brings the colours and fonts: how the slides tell their story. */
const tellings = [
  { name_en: "Figures first", name_zh: "数据先行" },
  { name_en: "One line of argument", name_zh: "层层论证" },
  { name_en: "One statement a slide", name_zh: "一页一个结论" },
]

export const brandedDirections: readonly DesignDirection[] = builtInDirections.map((direction, index) => ({
  ...direction,
  ...tellings[index],
  visual_style_behavior_en: direction.mode_behavior_en,
  visual_style_behavior_zh: direction.mode_behavior_zh,
}))

/** With a template's pages the look is given. What remains to choose is how closely the slides follow them. */
const templateDirection = (policy: TemplateAdaptationPolicy): DesignDirection => ({
  id: policy.id,
  name_zh: policy.name,
  note_zh: policy.description,
  ...custom,
  mode_behavior_zh: templateAdaptationBehavior(policy),
  visual_style_behavior_zh: policy.description,
  icons: "沿用模板图标",
  color: { ...calmFigures.color, name: "沿用模板配色" },
  typography: calmFigures.typography,
  image_strategy: {
    name_zh: "沿用模板图片",
    rendering: "custom",
    visual_zh: "模板中的固定图片和标志保留原有素材与位置",
    mood_zh: "与模板保持一致",
    behavior_zh: "模板没有图片的位置不添加通用配图。",
  },
})

export const templateDirections: readonly DesignDirection[] = templateAdaptationPolicies.map(templateDirection)
