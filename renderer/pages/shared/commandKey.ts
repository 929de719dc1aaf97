const isMac = () => navigator.userAgent.includes("Mac")

/** Whether somebody holds the key with which the system's shortcuts begin. */
export const holdsCommandKey = ({ metaKey, ctrlKey }: Pick<KeyboardEvent, "metaKey" | "ctrlKey">): boolean =>
  isMac() ? metaKey : ctrlKey

const otherLetter = /^[^\P{L}\p{Script=Latin}]$/u

/**
 * The small letter that a key means in a shortcut. A keyboard without Latin letters, such as a Russian one, has them in
 * their usual places.
 */
export const commandLetter = ({ key, code }: Pick<KeyboardEvent, "key" | "code">): string =>
  (otherLetter.test(key) ? code.replace("Key", "") : key).toLowerCase()
