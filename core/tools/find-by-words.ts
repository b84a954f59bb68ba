import { beginningsOfWords } from '../../common/everyday-words.ts'
import { comparable } from '../../common/text.ts'
import { folded, holdsWords } from '../../common/words.ts'

/** What models write where they mean no search at all. */
const EVERYTHING = /^\s*(?:all|any|everything|everybody|everyone|none|null|\*)?\s*$/i
const SHORTEST_NAME = 3

/** What holds every word of a query; or else any, since a model asks for the "dentist appointments" of a "Dentist". */
export function findByWords<T>(items: T[], query: string, textOf: (item: T) => string): T[] {
  if (EVERYTHING.test(query)) return items
  const whole = items.filter((item) => holdsWords(textOf(item), query))
  if (whole.length) return whole
  const beginnings = beginningsOfWords(query)
  return items.filter((item) => {
    const text = folded(textOf(item))
    return beginnings.some((beginning) => text.includes(beginning))
  })
}

/** Some models name a thing by its words, not by its id. What is called just so goes before what only holds them. */
export function findByName<T>(items: T[], name: string, textOf: (item: T) => string): T[] {
  const same = items.filter((item) => comparable(textOf(item)) === comparable(name))
  return same.length || name.length < SHORTEST_NAME
    ? same
    : items.filter((item) => holdsWords(textOf(item), name))
}
