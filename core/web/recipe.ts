import { isRecord, itemsOf } from '../../common/records.ts'
import { oneLine, paragraphs } from '../../common/text.ts'
import { lettersOf, type PageDocument } from './dom.ts'
import { linkedData, withoutHtml } from './linked-data.ts'

interface Recipe {
  ingredients: string[]
  steps: string[]
}

/** How pages mark the ingredients that they show. */
const SHOWN =
  '[itemprop="recipeIngredient"], [itemprop="ingredients"], [class*="ingredient" i] li, [class*="ingredient" i] tr'
const MENU = 'nav, header, footer, aside, form, [class*="menu" i]'
/** Characters; a longer one is a text about it. */
const MAX_SHOWN = 150
/** Fewer lines are no list. */
const MIN_SHOWN = 3

/** Steps stand in sections at most, and these in lists. */
const MAX_DEPTH = 5
/** Each one is looked up in the whole text. */
const MAX_LINES = 500
/** Letters by which a line is known again: behind them, pages word it anew. */
const KNOWN_BY = 40
/** A list of which the text lacks more than this is missing, or one of its parts is. */
const LOST = 1 / 5

/** The recipe that a page describes in full for search engines, or else the ingredients that it marks as such. */
export function recipeOf(document: PageDocument): Recipe | undefined {
  for (const { recipeIngredient, recipeInstructions } of linkedData(document)) {
    const ingredients = itemsOf(recipeIngredient)
    if (ingredients.length)
      return { ingredients: plainLines(ingredients), steps: plainLines(stepsIn(recipeInstructions)) }
  }
  const items = [...document.querySelectorAll(SHOWN)].filter((item) => !item.closest(MENU))
  const shown = new Set(items.map(({ textContent }) => oneLine(textContent)))
  const ingredients = [...shown].filter((line) => line && line.length < MAX_SHOWN).slice(0, MAX_LINES)
  if (ingredients.length >= MIN_SHOWN) return { ingredients, steps: [] }
}

/** A step is a text or a record with one; a section holds further steps. */
function stepsIn(value: unknown, depth = 0): unknown[] {
  if (depth > MAX_DEPTH) return []
  if (Array.isArray(value)) return value.flatMap((one) => stepsIn(one, depth + 1))
  if (!isRecord(value)) return [value]
  return value.itemListElement ? stepsIn(value.itemListElement, depth + 1) : [value.text]
}

function plainLines(texts: unknown[]): string[] {
  const lines = texts.flatMap((text) => (typeof text === 'string' ? oneLine(text) : []))
  return withoutHtml(lines.join('\n')).split('\n').map(oneLine).filter(Boolean).slice(0, MAX_LINES)
}

/**
 * What a page's text lacks of its recipe, as Markdown. The search for the article takes short lists for menus, and
 * others show the list only to people who press a button.
 */
export function lostOf({ ingredients, steps }: Recipe, text: string): string {
  const known = lettersOf(text)
  const isLost = (line: string) => !known.includes(lettersOf(line).slice(0, KNOWN_BY))
  const list = (title: string, lines: string[]) =>
    lines.filter(isLost).length > lines.length * LOST &&
    paragraphs(`## ${title}`, lines.map((line) => `- ${line}`).join('\n'))
  return paragraphs(list('Ingredients', ingredients), list('Steps', steps))
}
