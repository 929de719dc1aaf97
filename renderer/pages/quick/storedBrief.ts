/**
 * What somebody has written about a deck stays until it is changed, also when they leave the page. It lies with the
 * application's drafts: the browser's own storage loses the last seconds when the application is killed.
 */
const keyOf = (projectId: string) => `vantelo.brief.${projectId}`

/** Never fails: without its drafts the page begins with an empty brief. */
export const readBrief = async (projectId: string): Promise<string> => {
  try {
    return (await window.api.draftGet(keyOf(projectId))) ?? ""
  } catch {
    return ""
  }
}

/** Never fails: what can't be kept is still on the page. */
export const keepBrief = async (projectId: string, brief: string): Promise<void> => {
  const key = keyOf(projectId)
  await (brief ? window.api.draftSet(key, brief) : window.api.draftDelete(key)).catch(() => {})
}
