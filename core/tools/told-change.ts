import { asText } from '../../common/text.ts'

/** 'Changed "Gym": Go swimming', with those of its texts that were not there before. */
export function toldChange(what: string, now: unknown[], before: unknown[] = []): string {
  const news = now.filter((text) => text && !before.includes(text)).map(asText)
  return [what, news.join('; ')].filter(Boolean).join(': ')
}
