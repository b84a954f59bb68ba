/**
 * Formulas, between the signs that models write: `$…$` and `\(…\)` stand in the line, `$$…$$` and `\[…\]`
 * stand apart.
 *
 * "$5 and $10" is money, and "Mario ($$), Luna ($$)" are prices: no blank stands just inside of dollar signs, and no
 * digit behind single ones. "df$a, df$b" is code that its writer left without a fence: there a word or a quote touches
 * them. But "CO$_2$" and "5$\mu$m" begin as only formulas do. An escaped "\[12\]" is a number in brackets.
 */
import type { CompileContext, Token } from 'mdast-util-from-markdown'
import type {} from 'mdast-util-to-hast' // declares what a node is drawn as
import type { Code, Construct, Effects, State, TokenizeContext, TokenType } from 'micromark-util-types'
import type {} from 'remark-parse' // declares the parser's extensions
import type { Processor } from 'unified'
import { FORMULA_START, SURELY_TEX } from '../../../common/written/formulas.ts'

const DOLLAR = 36
const BACKSLASH = 92
const FORMULA = 'formula' as TokenType
const FORMULA_LINE = 'formulaLine' as TokenType

/** What closes a formula, by what opened it. */
const CLOSING: Record<string, string> = { $: '$', $$: '$$', '\\(': '\\)', '\\[': '\\]' }
const BLOCKS = ['$$', '\\[']
const CODE_BEFORE = /[a-z\d'"]/i
const CODE_AFTER = /[{(_"]/
/** The end of the same word may follow a formula, but no other word. */
const WORD_AFTER = /[a-z']/i
/** How no variable begins: "m$^2$", "10$\times$10", "CO$_2$", "x$_{max}$", "k$_B$T" */
const SURE_START = /^(\^|\\|_[{\d]|_[a-z]\$)/i
/** A variable with its index or power, which no code puts between two dollar signs: "p$K_a$", "2$x^2$" */
const INDEXED = /^[a-z][_^][a-z\d]\$/i
/** "$i$th", "$G$'s" */
const ENDINGS = ['th', 'st', 'nd', 'rd', 's', "'s"]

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
    const isInCode = CODE_BEFORE.test(charOf(this.previous))
    let opening = ''
    let tex = ''
    let isClosed: Reader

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
      const next = charOf(code)
      // What lies between "c$\films" and "d$\photos" is none.
      const isSure = SURE_START.test(tex) && !/[\\^_]/.test(next)
      if (opening === '$' && isInCode && !isSure && !INDEXED.test(tex)) return nok(code)
      const isTight = FORMULA_START.test(tex) && !/\s\$+$/.test(tex)
      const isMoney = next === '$' || !(isTight || (opening === '$$' && SURELY_TEX.test(tex)))
      if (opening.startsWith('$') && isMoney) return nok(code)
      if (isClosed.isNumber || (opening === '$' && !isSure && /\d/.test(next))) return nok(code)
      taker.endLine()
      effects.exit(FORMULA)
      if (opening !== '$' || isSure) return ok(code)
      if (WORD_AFTER.test(next)) return effects.check(wordEnding, ok, nok)(code)
      return CODE_AFTER.test(next) ? nok(code) : ok(code)
    }
    return start
  },
}

const wordEnding: Construct = {
  partial: true,
  tokenize(effects, ok, nok) {
    let ending = ''
    const end: State = (code) => (ENDINGS.includes(ending) ? ok(code) : nok(code))
    const read: State = (code) => {
      if (ending.length > 2 || !WORD_AFTER.test(charOf(code))) {
        effects.exit(FORMULA)
        return end(code)
      }
      ending += charOf(code)
      effects.consume(code)
      return read
    }
    return (code) => {
      effects.enter(FORMULA)
      return read(code)
    }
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
    let isClosed: Reader
    let isEmpty = true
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
      if (isClosed(char)) isOver = true
      else if (char !== ' ') isOver = isEmpty = false
      return read
    }
    const endOfLine: State = (code) => {
      if (isFirstLine && !isEmpty && (!isOver || isClosed.isNumber)) return nok(code)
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
interface Reader {
  (char: string): boolean
  /** The brackets hold nothing but a number. */
  isNumber: boolean
}

function readerOf(opening: string): Reader {
  const closing = CLOSING[opening]
  /** The signs before, as far as they may belong to closing ones; a backslash takes the next sign with it. */
  let held = ''
  const read: Reader = (char) => {
    const signs = held + char
    held = char === '\\' && held !== '\\' ? char : char === '$' && held === '' ? char : ''
    if (signs === closing || (closing === '$' && signs === '$')) return true
    if (signs !== '\\') {
      read.isNumber &&= /^\d$/.test(signs)
    }
    return false
  }
  read.isNumber = opening === '\\['
  return read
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
