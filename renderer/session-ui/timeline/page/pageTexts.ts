/*
 * Supplies the page's own texts in English or Chinese, chosen by the interface's locale: "zh" gets
 * Chinese, and any other locale gets English. The Chinese table takes its keys from the English
 * one, so a key that is missing in either fails to compile.
 */
import { useI18n } from "../../kit/I18n.tsx"

const english = {
  thinking: "Thinking",
  retry: "The model didn't answer. Trying again.",
  changes: "Changed files",
  empty: "Nothing has been said in this session yet.",
  loading: "Loading the session …",
  lost: "The engine doesn't answer. The page goes on when it is back.",
  brokenSettings: "The engine can't read these settings. The page goes on when they are mended:",
  unknown: "The engine has no such session.",
  unnamed: "Add a session's ID to the address: /view/ses_…",
}

type PageTexts = Readonly<Record<keyof typeof english, string>>

const chinese: PageTexts = {
  thinking: "正在思考",
  retry: "模型没有回答，正在重试。",
  changes: "更改的文件",
  empty: "此会话中还没有消息。",
  loading: "正在加载会话…",
  lost: "引擎没有响应。恢复后页面会继续更新。",
  brokenSettings: "引擎无法读取以下设置。修复后页面会继续更新：",
  unknown: "引擎中没有此会话。",
  unnamed: "请在地址中加上会话 ID：/view/ses_…",
}

/** What only this page says. */
export const usePageTexts = (): ((key: keyof PageTexts) => string) => {
  const { locale } = useI18n()
  // The locale is read at each call, so a getter that was handed out earlier isn't bound to one
  // language.
  return (key) => (locale() === "zh" ? chinese : english)[key]
}
