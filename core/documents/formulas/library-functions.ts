/** The functions that are seldom used, by a library that is loaded with the first of them. */
import { createRequire } from 'node:module'
import { dayNumber } from '../../../common/documents.ts'
import { DAY, MINUTE } from '../../../common/time.ts'
import type { List, Term, Value } from './values.ts'

type Functions = Record<string, unknown>

/**
 * Those that give what spreadsheet programs give: each was compared, with blanks, texts and odd values. Of the library's others
 * some give a wrong number, and some never end.
 */
const TRIED = new Set(
  `ACOS AND ASIN ATAN AVEDEV AVERAGEA BIN2DEC CEILING CEILING.MATH CHOOSE CLEAN COMBIN COMBINA CONCAT CONCATENATE CONVERT
  CORREL COS COSH COT COUNTBLANK COVAR COVARIANCE.P COVARIANCE.S CUMIPMT CUMPRINC DATEDIF DAYS DECIMAL DEGREES DEVSQ EDATE
  EFFECT EOMONTH ERF EVEN EXACT EXP FACT FIND FORECAST FV FVSCHEDULE GCD GEOMEAN HARMEAN HEX2DEC HOUR IFS INDEX INT INTERCEPT
  IPMT IRR ISBLANK ISEVEN ISLOGICAL ISNONTEXT ISNUMBER ISODD ISOWEEKNUM ISTEXT KURT LARGE LCM LEFT LEN LN LOG LOG10 LOWER MAXA
  MEDIAN MID MINA MINUTE MIRR MROUND N NETWORKDAYS NOMINAL NORM.DIST NORM.INV NORM.S.DIST NORM.S.INV NOT NPER NPV NUMBERVALUE
  ODD OR PDURATION PEARSON PERCENTILE PERCENTILE.EXC PERCENTILE.INC PERCENTRANK PERCENTRANK.INC PERMUT PI PMT POWER PPMT PV
  QUARTILE QUARTILE.EXC QUARTILE.INC QUOTIENT RADIANS RATE REPLACE REPT RIGHT ROMAN ROUNDDOWN ROUNDUP RRI RSQ SEARCH SECOND
  SIGN SIN SINH SKEW SLN SLOPE SMALL SQRT STANDARDIZE STDEV STDEV.P STDEV.S STDEVP STEYX SUBSTITUTE SUMSQ SYD T TAN TANH TEXT
  TRIM TRUNC UNICHAR UNICODE UPPER VAR VAR.P VAR.S VARP WEEKDAY WEEKNUM WORKDAY XIRR XNPV XOR`.split(/\s+/),
)
/** They go on step by step, as far as their second value says. */
const IN_STEPS = ['CUMIPMT', 'CUMPRINC', 'NETWORKDAYS', 'REPT', 'WORKDAY']
const MOST_STEPS = 100_000
/** How the newer names end of what `STDEV`, `QUARTILE` and `PERCENTRANK` have always meant. */
const NEWER = ['S', 'INC']
/** They pass over the texts and the empty cells of a list. */
const OF_NUMBERS = /^(?:SMALL|LARGE|PERCENTILE|PERCENTRANK|QUARTILE|MEDIAN|STDEV|VAR|AVEDEV|DEVSQ|SUMSQ|NPV)/
/** They pass over the time of a day. */
const OF_DAYS = ['EDATE', 'EOMONTH', 'NETWORKDAYS', 'WORKDAY', 'DATEDIF', 'DAYS']
/** What an IFERROR takes the place of. */
const FAILURES = ['#DIV/0!', '#N/A', '#NUM!']

let library: Functions | undefined

/** Nothing where the result is unknown. */
export function callLibrary(name: string, terms: Term[]): Value | undefined {
  if (!TRIED.has(name) || (IN_STEPS.includes(name) && Math.abs(Number(terms[1])) > MOST_STEPS)) return
  const given = terms.map(OF_NUMBERS.test(name) ? numbersOf : OF_DAYS.includes(name) ? withoutTime : asRows)
  const result = resultOf(name, given)
  if (result instanceof Error) return FAILURES.includes(result.message) ? Number.NaN : undefined
  if (result instanceof Date) return dayOf(result)
  if (typeof result === 'number' || typeof result === 'string' || typeof result === 'boolean') return result
}

function resultOf(name: string, given: unknown[]): unknown {
  library ??= createRequire(import.meta.url)('@formulajs/formulajs') as Functions
  const found = name.split('.').reduce<unknown>((found, part) => (found as Functions)?.[part], library)
  const newer = NEWER.map((end) => (found as Functions)?.[end])
  const work = [found, ...newer].find((one) => typeof one === 'function')
  try {
    return work?.(...given)
  } catch {}
}

const numbersOf = (term: Term) =>
  Array.isArray(term) && term.length > 1 ? term.filter((value) => typeof value === 'number') : asRows(term)

function withoutTime(term: Term): unknown {
  const value = asRows(term)
  return typeof value === 'number' ? Math.floor(value) : value
}

function asRows(term: Term): unknown {
  if (!Array.isArray(term)) return term
  const { width = 1, length }: List = term
  if (length === 1) return term[0]
  if (width === 1) return [...term]
  return Array.from({ length: length / width }, (_, row) => term.slice(row * width, (row + 1) * width))
}

const dayOf = (date: Date) =>
  (date.getTime() - date.getTimezoneOffset() * MINUTE) / DAY + dayNumber('1970-01-01')
