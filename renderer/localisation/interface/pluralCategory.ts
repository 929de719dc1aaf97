const limit = 32

// Two codes of ours mean another language to the platform, or none.
const tags: Readonly<Record<string, string>> = { br: "pt", zht: "zh-Hant" }

const rules = new Map<string, Intl.PluralRules>()

const rulesOf = (locale: string) => {
  const known = rules.get(locale)
  if (known) return known
  if (rules.size >= limit) rules.delete(rules.keys().next().value!)
  const made = new Intl.PluralRules(tags[locale] ?? locale)
  rules.set(locale, made)
  return made
}

/** The grammatical number that a count takes in a language. */
export const pluralCategory = (locale: string, count: number): Intl.LDMLPluralRule => rulesOf(locale).select(count)

/** The key of the text for that number. */
export const pluralKey = (key: string, category: Intl.LDMLPluralRule): string => `${key}.${category}`
