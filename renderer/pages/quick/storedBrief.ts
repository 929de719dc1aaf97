/**
 * What somebody has written about a deck stays until it is changed, also when they leave the page. It lies with the
 * application's drafts: the browser's own storage loses the last seconds when the application is killed.
 */
const keysOf = (projectId: string) => ({
  brief: `vantelo.brief.${projectId}`,
  pageCount: `vantelo.slides.${projectId}`,
})

/** The texts of the form's fields, empty where nothing was written. */
export interface DeckWish {
  readonly brief: string
  readonly pageCount: string
}

/** Never fails: without its drafts the page begins with an empty brief. */
export const readWish = async (projectId: string): Promise<DeckWish> => {
  const read = (key: string) =>
    window.api.draftGet(key).then(
      (text) => text ?? "",
      () => "",
    )
  const keys = keysOf(projectId)
  const [brief, pageCount] = await Promise.all([read(keys.brief), read(keys.pageCount)])
  return { brief, pageCount }
}

/** Never fails: what can't be kept is still on the page. */
export const keepWish = async (projectId: string, field: keyof DeckWish, text: string): Promise<void> => {
  const key = keysOf(projectId)[field]
  await (text ? window.api.draftSet(key, text) : window.api.draftDelete(key)).catch(() => {})
}
