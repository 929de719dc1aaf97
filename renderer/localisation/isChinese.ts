/** The product speaks two languages: every Chinese locale reads Simplified Chinese, every other one English. */
export const isChinese = (locale: string): boolean => locale.toLowerCase().startsWith("zh")
