/**
 * Formulas, between the signs that models write: `$…$` and `\(…\)` stand in the line, `$$…$$` and `\[…\]`
 * stand apart.
 */
import type { CompileContext, Token } from 'mdast-util-from-markdown'
import type {} from 'mdast-util-to-hast' // declares what a node is drawn as
import type { Code, Construct, Effects, State, TokenizeContext, TokenType } from 'micromark-util-types'
import type {} from 'remark-parse' // declares the parser's extensions
import type { Processor } from 'unified'
import { isFormula } from '../../../common/written/formulas.ts'

const DOLLAR = 36
const BACKSLASH = 92
const FORMULA = 'formula' as TokenType
const FORMULA_LINE = 'formulaLine' as TokenType

/** What closes a formula, by what opened it. */
const CLOSING: Record<string, string> = { $: '$', $$: '$$', '\\(': '\\)', '\\[': '\\]' }
const BLOCKS = ['$$', '\\[']
/** An escaped "[12]" is no formula. */
const NUMBER = /^\\\[\d+\\\]$/

/** A plugin of the Markdown parser. */
export function formulas(this: Processor): void {
  const data = this.data()
  data.micromarkExtensions = [
    ...(data.micromarkExtensions ?? []),
    { flow: { [DOLLAR]: block, [BACKSLASH]: block }, text: { [DOLLAR]: inLine, [BACKSLASH]: inLine } },
  ]
  data.fromMarkdownExtensions = [
    ...(data.fromMarkdownExtensions ?? []),
    { enter: { formula: enterFormula }, exit: { formulaLine: exitLine, formula: exitFormula } },
  ]
}

/** Openings that nothing closes, of one paragraph: looking again for each of them could take minutes. */
const unclosed = new WeakMap<TokenizeContext, Set<string>>()

const inLine: Construct = {
  name: 'formula',
  // The last two signs of "$$$" open nothing.
  previous: (code) => code !== DOLLAR,
  tokenize(effects, ok, nok) {
    const taker = takerOf(effects)
    const hopeless = unclosed.get(this) ?? new Set()
    unclosed.set(this, hopeless)
    const before = charOf(this.previous)
    let opening = ''
    let tex = ''
    let isClosed: (char: string) => boolean

    const start: State = (code) => {
      effects.enter(FORMULA)
      return open(code)
    }
    const open: State = (code) => {
      const char = charOf(code)
      if (code !== null && (!opening || CLOSING[opening + char])) {
        opening += char
        taker.take(code)
        return open
      }
      if (!CLOSING[opening] || hopeless.has(opening) || char === '$') return nok(code)
      isClosed = readerOf(opening)
      return read(code)
    }
    const read: State = (code) => {
      if (code === null) {
        hopeless.add(opening)
        return nok(code)
      }
      taker.take(code)
      tex += charOf(code)
      return isClosed(charOf(code)) ? end : read
    }
    const end: State = (code) => {
      if (opening.startsWith('$') && !isFormula(opening + tex, before, charOf(code))) return nok(code)
      if (NUMBER.test(opening + tex)) return nok(code)
      taker.endLine()
      effects.exit(FORMULA)
      return ok(code)
    }
    return start
  },
}

/**
 * A formula with lines of its own. One that has begun with its signs alone in a line goes on until it is closed,
 * as fenced code does; any other has to end in its first line.
 */
const block: Construct = {
  name: 'formulaBlock',
  // A line of a formula that begins with "-" or ">" is neither list nor quote.
  concrete: true,
  tokenize(effects, ok, nok) {
    const taker = takerOf(effects)
    let opening = ''
    let isClosed: (char: string) => boolean
    let tex = ''
    let isFirstLine = true
    /** The formula is closed: only blanks may follow in its line. */
    let isOver = false

    const start: State = (code) => {
      effects.enter(FORMULA)
      return open(code)
    }
    const open: State = (code) => {
      opening += charOf(code)
      if (code === null || !BLOCKS.some((signs) => signs.startsWith(opening))) return nok(code)
      taker.take(code)
      if (opening.length < 2) return open
      isClosed = readerOf(opening)
      return read
    }
    const read: State = (code) => {
      if (code === null || isLineEnd(code)) return endOfLine(code)
      const char = charOf(code)
      taker.take(code)
      tex += char
      if (isClosed(char)) isOver = true
      else if (char !== ' ') isOver = false
      return read
    }
    const endOfLine: State = (code) => {
      const isNone = !isOver || NUMBER.test(opening + tex.trimEnd())
      if (isFirstLine && tex.trim() && isNone) return nok(code)
      isFirstLine = false
      if (isOver || code === null || this.interrupt) return end(code)
      taker.endLine()
      return effects.attempt(nextLine, read, end)(code)
    }
    const end: State = (code) => {
      taker.endLine()
      effects.exit(FORMULA)
      return ok(code)
    }
    return start
  },
}

/** Fails where the quote or the list item around the formula has ended. */
const nextLine: Construct = {
  partial: true,
  tokenize(effects, ok, nok) {
    return (code) => {
      if (code === null) return nok(code)
      effects.enter('lineEnding')
      effects.consume(code)
      effects.exit('lineEnding')
      return (code) => (this.parser.lazy[this.now().line] ? nok(code) : ok(code))
    }
  },
}

/** Takes characters into tokens; the parser wants line ends as tokens of their own. */
function takerOf(effects: Effects) {
  let isInLine = false
  const endLine = () => {
    if (isInLine) effects.exit(FORMULA_LINE)
    isInLine = false
  }
  const take = (code: Code) => {
    if (isLineEnd(code)) {
      endLine()
      effects.enter('lineEnding')
      effects.consume(code)
      effects.exit('lineEnding')
      return
    }
    if (!isInLine) effects.enter(FORMULA_LINE)
    isInLine = true
    effects.consume(code)
  }
  return { take, endLine }
}

/** Takes one character after the other and tells when the formula is closed. */
function readerOf(opening: string): (char: string) => boolean {
  /** The signs before, as far as they may belong to closing ones; a backslash takes the next sign with it. */
  let held = ''
  return (char) => {
    const signs = held + char
    held = char === '\\' && held !== '\\' ? char : char === '$' && held === '' ? char : ''
    return signs === CLOSING[opening]
  }
}

const isLineEnd = (code: Code) => code !== null && code < -2
/** Line ends, tabs and the blanks that fill them up come as negative numbers. */
const charOf = (code: Code) =>
  code === null ? '' : code < -2 ? '\n' : code < 0 ? ' ' : String.fromCharCode(code)

type FormulaNode = { type: 'formula'; lines: string[]; data?: Record<string, unknown> }

function enterFormula(this: CompileContext, token: Token): void {
  this.enter({ type: 'formula', lines: [] } as never, token)
}

/** Takes a formula line by line, so that the signs of a quote around it stay out. */
function exitLine(this: CompileContext, token: Token): void {
  const formula = this.stack.at(-1) as unknown as FormulaNode
  formula.lines.push(this.sliceSerialize(token))
}

function exitFormula(this: CompileContext, token: Token): void {
  const formula = this.stack.at(-1) as unknown as FormulaNode
  const source = formula.lines.join('\n').trimEnd()
  const value = source.replace(/^(\$\$?|\\[([])/, '').replace(/(\$\$?|\\[)\]])$/, '')
  const isBlock = BLOCKS.some((signs) => source.startsWith(signs))
  formula.data = value.trim()
    ? {
        hName: 'code',
        hProperties: { className: [isBlock ? 'math-display' : 'math-inline'] },
        hChildren: [{ type: 'text', value }],
      }
    : { hName: 'p', hChildren: [{ type: 'text', value: source }] }
  this.exit(token)
}
