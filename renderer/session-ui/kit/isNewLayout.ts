/** Whether the page wants the newer form of the session views. */
export const isNewLayout = (): boolean => document.body.hasAttribute("data-new-layout")
