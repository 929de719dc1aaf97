import { expect, it } from "vitest"
import type { Conversation } from "../../engine/testing/conversation.ts"
import { slideEdit } from "./slideEdit.ts"

const editableElements = [
  { id: "title", kind: "text", text: "Trips doubled, and more will come", fontSize: 40 },
  { id: "bar-2025", kind: "shape" },
  { id: "value-2025", kind: "text", text: "830", fontSize: 24 },
]

it.each([
  ["Make it red", { type: "set-style", elementId: "title", fill: "#C62828" }],
  ["放大标题", { type: "set-style", elementId: "title", fontSize: 50 }],
  ["Make the title shorter", { type: "set-text", elementId: "title", value: "Trips doubled" }],
  ["Write “Twice the trips”", { type: "set-text", elementId: "title", value: "Twice the trips" }],
  ["把 2025 改成蓝色", { type: "set-style", elementId: "bar-2025", fill: "#1565C0" }],
  ["2025 is 900", { type: "set-text", elementId: "value-2025", value: "900" }],
  ["The moon pulls", { type: "set-text", elementId: "title", value: "The moon pulls" }],
])("understands “%s”", (instruction, command) => {
  const context = { instruction, slideId: "s", editableElements, editableElementsTruncated: false }
  const prompt = `Edit.\nAI_SLIDE_EDIT_CONTEXT=${JSON.stringify(context)}`
  const input = slideEdit({ prompt, results: [] } as Partial<Conversation> as Conversation)
  expect(input).toEqual({ instruction, slideId: "s", commands: [command] })
})
