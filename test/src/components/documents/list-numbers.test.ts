import type { List, Root } from 'mdast'
import remarkParse from 'remark-parse'
import { unified } from 'unified'
import { expect, test } from 'vitest'
import { listNumbers } from '../../../../src/components/documents/list-numbers.ts'

const markdown = unified().use(remarkParse).use(listNumbers)

/** The numbers that a browser draws. */
function numbersOf(text: string): number[] {
  const { children } = markdown.runSync(markdown.parse(text), text) as Root
  const [list] = children as List[]
  let number = (list.start ?? 1) - 1
  return list.children.map(({ data }) => {
    number = Number(data?.hProperties?.value ?? number + 1)
    return number
  })
}

test.each([
  ['14. Januar: Elternabend\n3. Juli: Sommerfest\n4. Juli: frei', [14, 3, 4]],
  ['1. Rent\n2. Keys\n   1. Door\n   3. Cellar\n5. Pets', [1, 2, 5]],
  // So some models count.
  ['1. Cut\n1. Sew\n1. Iron', [1, 2, 3]],
])('the numbers of %j are those that were written', (text, numbers) =>
  expect(numbersOf(text)).toEqual(numbers),
)
