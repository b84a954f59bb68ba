/** The functions that are seldom used, by a library that is loaded with the first of them. */
import { createRequire } from 'node:module'
import { dayNumber } from '../../../common/documents.ts'
import { DAY, MINUTE } from '../../../common/time.ts'
import type { List, Term, Value } from './functions.ts'

type Functions = Record<string, unknown>

/** They give another result at each look or in each country, or ask for more than the values of cells. */
const NO_FUNCTIONS_OF_VALUES = 'TODAY|NOW|RAND.*|OFFSET|INDIRECT|CELL|ROWS?|COLUMNS?|HYPERLINK|FIXED|DOLLAR'
/** A large number holds them for minutes. */
const ENDLESS = String.raw`BESSEL.|.*BINOM.*|CHI.*|GAMMA.*|POISSON.*|T\.?DIST.*|V?DD?B|MUNIT|\w+2(?:BIN|OCT|HEX)`
const LEFT_OUT = new RegExp(`^(?:${NO_FUNCTIONS_OF_VALUES}|${ENDLESS})$`)
/** They go on step by step, as far as their second value says. */
const IN_STEPS = /^(?:WORKDAY|NETWORKDAYS|CUMIPMT|CUMPRINC|REPT)/
const MOST_STEPS = 100_000
/** How the newer names end of what `STDEV`, `RANK`, `QUARTILE` and `MODE` have always meant. */
const NEWER = ['S', 'EQ', 'INC', 'SNGL']
/** They pass over the texts and the empty cells of a list. */
const OF_NUMBERS =
  /^(?:SMALL|LARGE|RANK|PERCENTILE|PERCENTRANK|QUARTILE|MODE|MEDIAN|STDEV|VAR|AVEDEV|DEVSQ|SUMSQ|TRIMMEAN|NPV)(?:\.|$)/
/** What an IFERROR takes the place of. */
const FAILURES = ['#DIV/0!', '#N/A', '#NUM!']

let library: Functions | undefined

/** Nothing where the result is unknown. */
export function callLibrary(name: string, terms: Term[]): Value | undefined {
  // With a basis of its own, a year has other lengths than in spreadsheets.
  if (name === 'YEARFRAC' && terms.length > 2) return
  if (LEFT_OUT.test(name) || (IN_STEPS.test(name) && Number(terms[1]) > MOST_STEPS)) return
  const result = resultOf(name, terms)
  if (result instanceof Error) return FAILURES.includes(result.message) ? Number.NaN : undefined
  if (result instanceof Date) return dayOf(result)
  if (typeof result === 'number' || typeof result === 'string' || typeof result === 'boolean') return result
}

function resultOf(name: string, terms: Term[]): unknown {
  library ??= createRequire(import.meta.url)('@formulajs/formulajs') as Functions
  const found = name.split('.').reduce<unknown>((found, part) => (found as Functions)?.[part], library)
  const work =
    typeof found === 'function' ? found : NEWER.map((end) => (found as Functions)?.[end]).find(Boolean)
  try {
    if (typeof work === 'function') return work(...terms.map(OF_NUMBERS.test(name) ? numbersOf : asRows))
  } catch {}
}

const numbersOf = (term: Term) =>
  Array.isArray(term) && term.length > 1 ? term.filter((value) => typeof value === 'number') : asRows(term)

function asRows(term: Term): unknown {
  if (!Array.isArray(term)) return term
  const { width = 1, length }: List = term
  if (length === 1) return term[0]
  if (width === 1) return [...term]
  return Array.from({ length: length / width }, (_, row) => term.slice(row * width, (row + 1) * width))
}

const dayOf = (date: Date) =>
  (date.getTime() - date.getTimezoneOffset() * MINUTE) / DAY + dayNumber('1970-01-01')
