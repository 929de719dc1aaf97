/**
 * What people have answered and not sent yet stays, also when they leave the page. It lies with the application's drafts:
 * the browser's own storage loses the last seconds when the application is killed.
 */

/** Never fails: without its drafts a page begins with what is recommended. */
export const readAnswers = async <Answers extends object>(key: string): Promise<Partial<Answers>> => {
  try {
    return JSON.parse((await window.api.draftGet(key)) ?? "{}") as Partial<Answers>
  } catch {
    return {}
  }
}

/** Never fails: what can't be kept is still on the page. */
export const keepAnswers = (key: string, answers: object): Promise<void> =>
  window.api.draftSet(key, JSON.stringify(answers)).catch(() => {})

export const forgetAnswers = (key: string): Promise<void> => window.api.draftDelete(key).catch(() => {})
