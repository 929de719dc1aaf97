/** 2:07, or 1:02:07 after an hour. */
export const formatActivityDuration = (milliseconds: number): string => {
  const seconds = Math.max(0, Math.floor(milliseconds / 1000))
  const parts = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60]
  const shown = parts[0] ? parts : parts.slice(1)
  return shown.map((part, index) => (index ? String(part).padStart(2, "0") : part)).join(":")
}

const isSameDay = (a: Date, b: Date) => a.toDateString() === b.toDateString()

/** The time for today, day and time for this year, the date for all before. */
export const formatMoment = (moment: string, locale: string): string => {
  const [date, now] = [new Date(moment), new Date()]
  const time = { hour: "2-digit", minute: "2-digit", hourCycle: "h23" } as const
  const day = { day: "numeric", month: "short" } as const
  const formatOf = () => {
    if (isSameDay(date, now)) return time
    return date.getFullYear() === now.getFullYear() ? { ...day, ...time } : ({ ...day, year: "numeric" } as const)
  }
  return new Intl.DateTimeFormat(locale, formatOf()).format(date)
}

const languageOf = (tag: string) => tag.split("-")[0]

/** Times speak the language of the texts around them, in the user's own form of it: British ones begin with the day. */
export const pageLocale = (): string => {
  const { lang } = document.documentElement
  return navigator.languages.find((tag) => languageOf(tag) === languageOf(lang)) ?? (lang || navigator.language)
}

/** When something happened in a run: one that broke off yesterday says so. */
export const formatWorkflowTime = (time: string): string => formatMoment(time, pageLocale())
