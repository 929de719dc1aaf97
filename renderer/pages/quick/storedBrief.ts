/** What somebody has written about a deck stays until it is changed, also when they leave the page or the application. */
const keyOf = (projectId: string) => `vantelo.brief.${projectId}`

export const readBrief = (projectId: string): string => {
  try {
    return localStorage.getItem(keyOf(projectId)) ?? ""
  } catch {
    return ""
  }
}

export const keepBrief = (projectId: string, brief: string): void => {
  try {
    if (brief) localStorage.setItem(keyOf(projectId), brief)
    else localStorage.removeItem(keyOf(projectId))
  } catch {
    // Without room the page still has it.
  }
}
