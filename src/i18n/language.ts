import { useCallback, useLayoutEffect } from 'react'
import { dirFor, resolveUiLocale } from '../../common/languages.ts'
import { shellLocale } from '../components/widgets/platform.ts'
import { useAppStore } from '../store/store.ts'
import { type UiText, uiText } from './texts.ts'

const deviceLanguage = (): string => navigator.languages?.[0] || shellLocale

/** For dates: the device's own way when it speaks the language of the interface, with the digits used elsewhere. */
export function dateLocale(): Intl.Locale {
  const { lang } = document.documentElement
  const device = deviceLanguage()
  return new Intl.Locale(resolveUiLocale('auto', device) === lang ? device : lang, {
    numberingSystem: 'latn',
  })
}

/** The language of the interface: the setting, else the device's, else English. */
export function useUiLanguage(): string {
  const chosen = useAppStore((state) => state.settings?.language)
  return resolveUiLocale(chosen, deviceLanguage())
}

/** `const t = useUiText()`; it stays the same function until the language changes. */
export function useUiText(): UiText {
  const language = useUiLanguage()
  return useCallback<UiText>((key) => uiText(language, key), [language])
}

/** Tells the page its language and direction, live. */
export function usePageLanguage(): void {
  const language = useUiLanguage()
  useLayoutEffect(() => {
    Object.assign(document.documentElement, { lang: language, dir: dirFor(language) })
  }, [language])
}
