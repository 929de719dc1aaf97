/** What the scripted model plans before it draws: nothing but what the documents and their user say. */
import { briefPages, figuresOf, isChinese } from "./briefPages.ts"

const PAGES = 12

/** The prompts name each document before its words. */
const documentsIn = (prompt: string): string =>
  [...prompt.matchAll(/^\[[A-Z]+:[\da-f-]+\] ((?:.*\n?(?!\[[A-Z]+:))*)/gm)].map(([, words = ""]) => words).join("\n")

const sentencesOf = (text: string): readonly string[] =>
  text
    .split(/\n| … |(?<=[.!?])\s+|(?<=[。！？])/)
    .map((sentence) => sentence.replace(/^[#|\s]+|[|\s]+$/g, ""))
    .filter((sentence) => sentence !== "")

const words = {
  en: {
    audience: "Decision makers who have not read the documents",
    communicationIntent: "Tell what the documents say, and what follows from it",
    audienceOutcome: "They agree on the next step",
    deliveryContext: "Ten minutes in a meeting, on one screen",
    artifactAfterlife: "It is sent to everybody who was there",
  },
  zh: {
    audience: "没有读过资料的决策者",
    communicationIntent: "说明资料内容及其意义",
    audienceOutcome: "同意下一步行动",
    deliveryContext: "十分钟的会议汇报",
    artifactAfterlife: "会后作为参考资料传阅",
  },
}

export const strategyFor = (prompt: string): object => {
  const sentences = sentencesOf(documentsIn(prompt))
  const coreMessage = sentences.find((sentence) => /\s\S+\s|\p{Script=Han}{6}/u.test(sentence)) ?? sentences[0] ?? "…"
  const language = /（zh[^）]*）/i.test(prompt) ? "zh" : "en"
  return { ...words[language], coreMessage: coreMessage.slice(0, 200), recommendedPageCount: PAGES }
}

export const outlineFor = (prompt: string): object => {
  const [, record = "{}"] = /已确认的策略：(\{.*\})/.exec(prompt) ?? []
  const { core_message: message = "" } = JSON.parse(record) as { core_message?: string }
  const separator = isChinese(message) ? "。" : ". "
  const brief = sentencesOf(documentsIn(prompt)).join(separator)
  const pages = briefPages(message, brief, PAGES).map(({ pageType, title, purpose }) => ({
    pageType: figuresOf(purpose).length > 1 ? "data" : pageType,
    title: title.slice(0, 200),
    purpose: purpose.slice(0, 1000),
  }))
  return { pages }
}
