/**
 * Stands before the same request when a reply has brought it no further: models forget a call now and then. It is asked for
 * once more, and then the reply is an answer.
 */
export const MISSING_CALL =
  "上一条回复没有调用任何工具，任务尚未完成。请现在调用下一个需要的工具继续；如果确实无法完成，请只用一句话说明原因。"
