/** Which window a model means by a word. Text that went into another one could hardly be taken back. */

const MAX_TITLES = 20

interface Titled {
  title: string
  /** What its program calls itself, where the window system tells. */
  program?: string
}

/** GNOME's titles come with the other apostrophe. */
const plain = (text: string) => text.trim().toLowerCase().replaceAll('’', "'")

/**
 * Of these, the topmost first, those that the name fits equally well: by the whole title, else by a part of it or by
 * the program. "Terminal" may be a page about terminals, but the questions of a program that was found by a title are
 * not meant.
 */
export function windowsNamed<T extends Titled>(name: string, windows: T[]): T[] {
  const wanted = plain(name)
  const called = windows.find(({ title }) => plain(title) === wanted)
  if (called) return [called]
  const byTitle = windows.filter(({ title }) => plain(title).includes(wanted))
  const found = new Set(byTitle.map(({ program }) => program))
  const isMeant = ({ program }: T) => !!program?.toLowerCase().includes(wanted) && !found.has(program)
  const fitting = windows.filter((window) => byTitle.includes(window) || isMeant(window))
  // No name could tell two windows of one title apart.
  return fitting.filter(({ title }, index) => fitting.findIndex((one) => one.title === title) === index)
}

/** For a model whose name fits several. */
export const NAME_ONE = 'Name one by its whole title, or click into it first and leave "window" out'

export function severalFit(name: string, windows: Titled[]): Error {
  const titles = listTitles(windows.map(({ title }) => title))
  return new Error(`Several windows match '${name}': ${titles}. ${NAME_ONE}`)
}

export const listTitles = (titles: string[]): string =>
  titles.filter(Boolean).slice(0, MAX_TITLES).join(' | ')
