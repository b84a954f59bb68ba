import type { Settings } from './settings.ts'

export const SUPPORTED_UI = ['en', 'es', 'fr', 'de', 'pt-BR', 'ar']
export const SUPPORTED_REPLY = [...SUPPORTED_UI, 'he', 'it', 'nl', 'ja', 'zh-CN', 'ko', 'ru']

const LANGUAGE_NAMES: Record<string, string> = {
  en: 'English',
  es: 'Spanish',
  fr: 'French',
  de: 'German',
  'pt-BR': 'Portuguese',
  ar: 'Arabic',
  he: 'Hebrew',
  it: 'Italian',
  nl: 'Dutch',
  ja: 'Japanese',
  'zh-CN': 'Chinese (Simplified)',
  ko: 'Korean',
  ru: 'Russian',
}

/** The languages as their speakers write them. */
const OWN_NAMES: Record<string, string> = {
  en: 'English',
  es: 'Español',
  fr: 'Français',
  de: 'Deutsch',
  'pt-BR': 'Português',
  ar: 'العربية',
  he: 'עברית',
  it: 'Italiano',
  nl: 'Nederlands',
  ja: '日本語',
  'zh-CN': '中文（简体）',
  ko: '한국어',
  ru: 'Русский',
}

/** Languages as a list to choose from. */
export const languageOptions = (codes: string[]) => codes.map((value) => ({ value, label: OWN_NAMES[value] }))

const RIGHT_TO_LEFT = ['ar', 'he', 'fa', 'ur']

const KEEP =
  'Keep code, identifiers, URLs, numbers and quoted tool-result text unchanged, and do not translate proper names.'

const canonical = (tag: unknown) => (typeof tag === 'string' ? tag.trim().replaceAll('_', '-') : '')
const primary = (tag: unknown) => canonical(tag).split('-')[0].toLowerCase()

/** The supported language that a tag such as `pt-PT` means, as the list spells it; empty when there is none. */
export function matchSupported(tag: unknown, supported: string[] = SUPPORTED_UI): string {
  const wanted = canonical(tag).toLowerCase()
  if (!wanted) return ''
  return (
    supported.find((code) => code.toLowerCase() === wanted) ??
    supported.find((code) => primary(code) === primary(wanted)) ??
    ''
  )
}

/** The interface language for the setting and the locale of the browser or the system. */
export function resolveUiLocale(setting: unknown, browserOrOsLocale: unknown): string {
  // "auto" matches no language by itself.
  return matchSupported(setting) || matchSupported(browserOrOsLocale) || 'en'
}

export function dirFor(locale: unknown): 'rtl' | 'ltr' {
  return RIGHT_TO_LEFT.includes(primary(locale)) ? 'rtl' : 'ltr'
}

/** "auto", a reply language, or null for a tag that means none. */
export function normalizeReplyLanguage(value: unknown): string | null {
  const tag = canonical(value)
  if (!tag || tag.toLowerCase() === 'auto') return 'auto'
  return matchSupported(tag, SUPPORTED_REPLY) || null
}

/** A chat's own language wins over the setting; what cannot be used counts as "auto". */
function resolveReplyLanguage(
  settings: Partial<Pick<Settings, 'replyLanguage'>> | null | undefined,
  chatLanguage?: unknown,
): string {
  for (const choice of [chatLanguage, settings?.replyLanguage]) {
    const language = normalizeReplyLanguage(choice)
    if (language && language !== 'auto') return language
  }
  return 'auto'
}

const LATEST = "the user's latest message"

/** What a system prompt says about the language of the reply; a context without any user text gets nothing. */
export function languagePromptBlock(
  settings: Partial<Pick<Settings, 'replyLanguage'>> | null | undefined,
  chatLanguage?: unknown,
  userText?: string | null,
  /** Whose language to match where none is set. */
  pattern = LATEST,
): string {
  const language = resolveReplyLanguage(settings, chatLanguage)
  if (language === 'auto' && !userText?.trim()) return ''
  const rule =
    language === 'auto' ? `Match the language of ${pattern}.` : `Reply in ${LANGUAGE_NAMES[language]}.`
  return `\n\n## Reply language\n${rule} ${KEEP}`
}
