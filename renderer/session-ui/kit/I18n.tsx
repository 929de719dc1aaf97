import { createEffect, createSignal } from "solid-js"
import { detectLocale, type InterfaceLocale } from "../../localisation/interface/locales.ts"
import { resolveTemplate, type TemplateValues } from "../../localisation/interface/resolveTemplate.ts"
import { dict as english, type SessionTexts } from "../../localisation/interface/session/en.ts"
import { readStoredLocale, sessionTextsIn } from "../../localisation/interface/sessionTexts.ts"
import { createSimpleContext } from "./createSimpleContext.tsx"

export type SessionTextKey = keyof SessionTexts

interface I18nProps {
  /** Otherwise the chosen language, or that of the browser. */
  readonly locale?: InterfaceLocale | undefined
}

interface Language {
  readonly locale: InterfaceLocale
  readonly texts: SessionTexts
}

/** The texts of the session views, in English until those of the language are there. */
export const { provider: I18nProvider, use: useI18n } = createSimpleContext({
  name: "I18n",
  init: (props: I18nProps) => {
    const [language, setLanguage] = createSignal<Language>({ locale: "en", texts: english })
    createEffect(
      () => props.locale ?? readStoredLocale() ?? detectLocale(),
      (locale) => {
        let isWanted = true
        const load = async () => {
          const texts = await sessionTextsIn(locale)
          if (isWanted) setLanguage({ locale, texts })
        }
        load().catch((error: unknown) => console.warn("Texts could not be loaded", locale, error))
        return () => {
          isWanted = false
        }
      },
    )
    return {
      t: (key: SessionTextKey, values?: TemplateValues) => resolveTemplate(language().texts[key], values),
      locale: () => language().locale,
    }
  },
})
