/** Marks how far a prompt stays the same, for providers that want to be told what to keep. */
import { CacheHint, type CachePolicyObject } from "../CachePolicy.ts"
import type { ContentPart } from "../Content.ts"
import { LLMRequest } from "../LLMRequest.ts"
import { Message } from "../Message.ts"
import { ToolDefinition } from "../Tool.ts"

const MARKING_ROUTES = new Set<string>(["anthropic-messages", "bedrock-converse"])

const AUTO: CachePolicyObject = { tools: true, system: true, messages: "latest-user-message" }

const policyOf = ({ cache = "auto" }: LLMRequest): CachePolicyObject => {
  if (cache === "auto") return AUTO
  return cache === "none" ? {} : cache
}

/** The very same list, if nothing changes. */
const withChanged = <A extends object>(
  list: ReadonlyArray<A>,
  index: number,
  change: (item: A) => A,
): ReadonlyArray<A> => {
  const item = list[index]
  const changed = item && change(item)
  return changed === item || !changed ? list : list.with(index, changed)
}

const markMessage = (hint: CacheHint) => (message: Message) => {
  const lastText = message.content.findLastIndex(({ type }) => type === "text")
  const index = lastText === -1 ? message.content.length - 1 : lastText
  const content = withChanged(message.content, index, (part) =>
    "cache" in part && part.cache ? part : ({ ...part, cache: hint } as ContentPart),
  )
  return content === message.content ? message : new Message({ ...message, content })
}

const markedMessages = (
  messages: ReadonlyArray<Message>,
  policy: CachePolicyObject["messages"],
  hint: CacheHint,
): ReadonlyArray<Message> => {
  if (policy === undefined) return messages
  const mark = markMessage(hint)
  if (typeof policy === "object") {
    const first = Math.max(0, messages.length - policy.tail)
    return messages.reduce((list, _, index) => (index < first ? list : withChanged(list, index, mark)), messages)
  }
  const role = policy === "latest-assistant" ? "assistant" : "user"
  return withChanged(
    messages,
    messages.findLastIndex((message) => message.role === role),
    mark,
  )
}

export const applyCachePolicy = (request: LLMRequest): LLMRequest => {
  if (!MARKING_ROUTES.has(request.model.route.id)) return request
  const policy = policyOf(request)
  const { ttlSeconds } = policy
  const hint = new CacheHint({ type: "ephemeral", ...(ttlSeconds !== undefined && { ttlSeconds }) })
  const tools = policy.tools
    ? withChanged(request.tools, request.tools.length - 1, (tool) =>
        tool.cache ? tool : new ToolDefinition({ ...tool, cache: hint }),
      )
    : request.tools
  const system = policy.system
    ? withChanged(request.system, request.system.length - 1, (part) => (part.cache ? part : { ...part, cache: hint }))
    : request.system
  const messages = markedMessages(request.messages, policy.messages, hint)
  const isSame = tools === request.tools && system === request.system && messages === request.messages
  return isSame ? request : LLMRequest.update(request, { tools, system, messages })
}
