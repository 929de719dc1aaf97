import type { DesignDirection, Palette } from "@vantelo/contracts/confirmUiDesign"

/** The three ways in which a deck may look, of which the user picks one. */

const typography: DesignDirection["typography"] = {
  heading: {
    primary: "Microsoft YaHei",
    english: "Aptos Display",
    css: "'Microsoft YaHei', 'Aptos Display', sans-serif",
  },
  body: { primary: "Microsoft YaHei", english: "Aptos", css: "'Microsoft YaHei', Aptos, sans-serif" },
  body_size: 24,
  body_size_unit: "px",
}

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

const executiveClarity: DesignDirection = {
  id: "executive-clarity",
  name_zh: "高管清晰",
  note_zh: "结论先行、层次分明，适合决策汇报。",
  mode: "custom",
  mode_behavior_zh: "每页先给出结论，再用关键数据和要点支撑。",
  visual_style: "custom",
  visual_style_behavior_zh: "浅色背景配深蓝主色，网格整齐，留白充足，只强调关键信息。",
  icons: "Fluent outline",
  color: { name: "深海蓝", palette: palette("#F7F8FA", "#E9EEF5", "#173B57", "#1F78B4", "#67B7DC", "#16212B") },
  typography,
  image_strategy: {
    name_zh: "克制的商务图像",
    rendering: "custom",
    visual_zh: "简洁的商务场景与示意图",
    mood_zh: "专业、冷静、可信",
    behavior_zh: "仅在有助于理解结论时使用图片。",
  },
}

const editorialEvidence: DesignDirection = {
  id: "editorial-evidence",
  name_zh: "专题论证",
  note_zh: "像深度报道一样，用引述和数据讲清问题。",
  mode: "custom",
  mode_behavior_zh: "围绕议题展开内容，以引述和数据作为论据逐步推进。",
  visual_style: "custom",
  visual_style_behavior_zh: "暖白纸感背景，杂志式分栏，突出引文与数字。",
  icons: "Geometric line",
  color: { name: "暖纸琥珀", palette: palette("#FAF8F3", "#EEE8DD", "#2D3748", "#D97706", "#F2B84B", "#27231F") },
  typography,
  image_strategy: {
    name_zh: "纪实图像",
    rendering: "custom",
    visual_zh: "真实场景的纪实照片与细节特写",
    mood_zh: "沉稳、真实、有温度",
    behavior_zh: "图片作为论据出现，并与正文相互呼应。",
  },
}

const boldSignal: DesignDirection = {
  id: "bold-signal",
  name_zh: "强烈信号",
  note_zh: "一页一个结论，用强对比抓住注意力。",
  mode: "custom",
  mode_behavior_zh: "每页只讲一个结论，用最少的文字表达。",
  visual_style: "custom",
  visual_style_behavior_zh: "黑白高对比配亮色点缀，使用超大标题和大面积色块。",
  icons: "Bold geometric",
  color: { name: "黑白荧光", palette: palette("#FFFFFF", "#ECECEC", "#111111", "#B7F000", "#FF5A5F", "#111111") },
  typography,
  image_strategy: {
    name_zh: "冲击力图像",
    rendering: "custom",
    visual_zh: "主体单一、构图大胆的高对比图片",
    mood_zh: "果断、鲜明、有力量",
    behavior_zh: "图片占据大面积画面，只服务于当页结论。",
  },
}

export const builtInDirections: readonly DesignDirection[] = [executiveClarity, editorialEvidence, boldSignal]

/** One way to apply the confirmed templates to a deck, as far as the user chooses it here. */
export interface TemplateAdaptation {
  readonly id: string
  readonly name: string
  readonly description: string
  /** What the agent is told. It begins with the marker by which the policy is recognised later. */
  readonly behavior: string
}

/** With templates the look is given. What remains to choose is how closely the pages follow it. */
export const templateDirection = ({ id, name, description, behavior }: TemplateAdaptation): DesignDirection => ({
  ...executiveClarity,
  id,
  name_zh: name,
  note_zh: description,
  mode_behavior_zh: behavior,
  visual_style_behavior_zh: description,
  icons: "沿用模板图标",
  color: { ...executiveClarity.color, name: "沿用模板配色" },
  image_strategy: {
    name_zh: "沿用模板图片",
    rendering: "custom",
    visual_zh: "模板中的固定图片和标志保留原有素材与位置",
    mood_zh: "与模板保持一致",
    behavior_zh: "模板没有图片的位置不添加通用配图。",
  },
})
