/** Whether a text has the form of our versions: "1.10.0". Such a text is also a good name for a folder. */
export const isVersion = (text: string): boolean => /^\d{1,9}(\.\d{1,9}){2}$/.test(text)

const byNumber = new Intl.Collator("en", { numeric: true })

export const isNewer = (version: string, other: string): boolean => byNumber.compare(version, other) > 0
