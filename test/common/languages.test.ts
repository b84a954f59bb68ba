import { expect, test } from 'vitest'
import {
  dirFor,
  languagePromptBlock,
  matchSupported,
  normalizeReplyLanguage,
  resolveUiLocale,
  SUPPORTED_REPLY,
} from '../../common/languages.ts'

test('tags find their language', () => {
  for (const [tag, ui, reply] of [
    ['EN_us', 'en', 'en'],
    ['pt-PT', 'pt-BR', 'pt-BR'],
    ['zh-TW', '', 'zh-CN'],
    ['he', '', 'he'],
    ['xx', '', ''],
    ['', '', ''],
    [5, '', ''],
  ] as const) {
    expect(matchSupported(tag), String(tag)).toBe(ui)
    expect(matchSupported(tag, SUPPORTED_REPLY), String(tag)).toBe(reply)
  }
})

test('the interface language and its direction', () => {
  expect(resolveUiLocale('auto', 'fr-CA')).toBe('fr')
  expect(resolveUiLocale('de', 'fr')).toBe('de')
  expect(resolveUiLocale('he', 'xx')).toBe('en')
  expect(['ar-EG', 'fa', 'en', undefined].map(dirFor)).toEqual(['rtl', 'rtl', 'ltr', 'ltr'])
})

test('what the model is told about the language of its reply', () => {
  expect(['Auto', '', 7, 'ja-JP', 'xx'].map(normalizeReplyLanguage)).toEqual([
    'auto',
    'auto',
    'auto',
    'ja',
    null,
  ])
  const rule = (setting: string, chat: string | null, text?: string) =>
    languagePromptBlock({ replyLanguage: setting }, chat, text).match(
      /^\n\n## Reply language\n(.*?\.) Keep code/,
    )?.[1]
  expect(rule('es', 'pt')).toBe('Reply in Portuguese.')
  expect(rule('es', 'auto')).toBe('Reply in Spanish.')
  expect(rule('nonsense', 'zh-TW')).toBe('Reply in Chinese (Simplified).')
  expect(rule('auto', null, 'Hallo')).toBe("Match the language of the user's latest message.")
  expect(languagePromptBlock(null, null, ' \n')).toBe('')
})
