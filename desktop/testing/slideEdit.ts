/** How the scripted model changes a slide on request, of which it understands a little. */
import type { SvgEditCommand } from "@vantelo/contracts/slideEditing"
import type { Conversation } from "../../engine/testing/conversation.ts"

interface EditContext {
  readonly instruction: string
  /** What the user has selected. */
  readonly elementId?: string
  readonly editableElements: ReadonlyArray<{
    readonly id: string
    readonly kind: string
    readonly text?: string
    readonly fontSize?: number
  }>
  readonly editableElementsTruncated: boolean
}

type Element = EditContext["editableElements"][number]

const colors: ReadonlyArray<readonly [RegExp, string]> = [
  [/\bred\b|红/i, "#C62828"],
  [/\borange\b|橙/i, "#E0592A"],
  [/\bgreen\b|绿/i, "#2E7D32"],
  [/\bblue\b|蓝/i, "#1565C0"],
  [/\bgr[ae]y\b|灰/i, "#52667A"],
]

const sizes: ReadonlyArray<readonly [RegExp, number]> = [
  [/\b(bigger|larger|enlarge)\b|[调变加放]大|更大|大一[点些]/i, 1.25],
  [/\bsmaller\b|[调变缩]小|更小|小一[点些]/i, 0.8],
]

const shorter = /\b(shorten|shorter|concise)\b|[缩改]短|更短|短一[点些]|精简/i

const firstPart = (text: string) => text.split(/[,;:，；：。]|\s[–—-]\s/)[0]!.trim()

/** Colours, sizes, shorter words and words in quotation marks. Anything else becomes the new words itself. */
const commandFor = (instruction: string, { id, text = "", fontSize }: Element): SvgEditCommand => {
  const [, quoted] = /["“「『]([^"”」』]+)["”」』]/.exec(instruction) ?? []
  if (quoted) return { type: "set-text", elementId: id, value: quoted }
  const fill = colors.find(([word]) => word.test(instruction))?.[1]
  if (fill) return { type: "set-style", elementId: id, fill }
  const scale = sizes.find(([word]) => word.test(instruction))?.[1]
  if (scale && fontSize) return { type: "set-style", elementId: id, fontSize: Math.round(fontSize * scale) }
  if (shorter.test(instruction) && firstPart(text) !== text) {
    return { type: "set-text", elementId: id, value: firstPart(text) }
  }
  return { type: "set-text", elementId: id, value: instruction }
}

/** "Make 2025 orange" means the bar of that year, "2025 is 900" its number. */
const namedInChart = (instruction: string, elements: ReadonlyArray<Element>): SvgEditCommand | undefined => {
  const [name] = /\b20\d\d\b|\bQ[1-4]\b/.exec(instruction) ?? []
  const bar = elements.find(({ id }) => id === `bar-${name}`)
  const value = elements.find(({ id }) => id === `value-${name}`)
  if (!name || !bar || !value) return undefined
  const fill = colors.find(([word]) => word.test(instruction))?.[1]
  if (fill) return { type: "set-style", elementId: bar.id, fill }
  const [number] = /\d+(?:\.\d+)?(?!.*\d)/.exec(instruction.split(name)[1] ?? "") ?? []
  return number ? { type: "set-text", elementId: value.id, value: number } : undefined
}

/** The input of the tool that changes a slide, once for each request. */
export const slideEdit = ({ prompt, results }: Conversation): object | undefined => {
  const [, context] = /AI_SLIDE_EDIT_CONTEXT=(.*)/.exec(prompt) ?? []
  if (context === undefined || results.length > 0) return undefined
  const request = JSON.parse(context) as EditContext
  const { elementId, editableElements, editableElementsTruncated: _cut, ...carried } = request
  const target = editableElements.find(({ id, kind }) => (elementId ? id === elementId : kind === "text"))
  const command =
    namedInChart(carried.instruction, editableElements) ?? (target && commandFor(carried.instruction, target))
  return { ...carried, commands: command ? [command] : [] }
}
