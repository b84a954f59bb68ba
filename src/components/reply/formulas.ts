/**
 * Formulas, between the signs that models write: `$…$` and `\(…\)` stand in the line, `$$…$$` and `\[…\]`
 * stand apart and may have lines of their own.
 *
 * "$5 and $10" is money: no blank stands just inside single dollar signs, and no digit behind them. An escaped
 * "\[12\]" is a number in brackets.
 */
import type { CompileContext, Token } from 'mdast-util-from-markdown'
import type { Code, Construct, State, Tokenizer, TokenType } from 'micromark-util-types'
import type {} from 'remark-parse'
import type { Processor } from 'unified'

const DOLLAR = 36
const BACKSLASH = 92
const FORMULA = 'formula' as TokenType
const FORMULA_LINE = 'formulaLine' as TokenType

const CLOSING = ['$', ')', ']']
/** What is closed and yet no formula. */
const MONEY = /^\$(?!\$)(\\[\s\S]|[^\\$])*\$$/
const NUMBER = /^\\\[\d+\\\]$/
const IN_LINE = [/^\$(?![\s$])(\\[\s\S]|[^\\$])*(?<!\s)\$$/, /^\\\((\\[^)]|[^\\])+\\\)$/]
const APART = [/^\$\$(\\[\s\S]|\$(?!\$)|[^\\$])+\$\$$/, /^\\\[(\\[^\]]|[^\\])+\\\]$/]

/**
 * A plugin of the Markdown parser. While the text is still being written (`isOpen`), a formula at its end may
 * have begun and go on.
 */
export function formulas(this: Processor, isOpen = false): void {
  const data = this.data()
  const inLine: Construct = { name: 'formula', tokenize: tokenizer(false, false) }
  // Concrete: a line of it that begins with "-" or ">" is neither list nor quote.
  const block: Construct = { name: 'formulaBlock', tokenize: tokenizer(true, isOpen), concrete: true }
  data.micromarkExtensions = [
    ...(data.micromarkExtensions ?? []),
    {
      flow: { [DOLLAR]: block, [BACKSLASH]: block },
      text: { [DOLLAR]: inLine, [BACKSLASH]: inLine },
    },
  ]
  data.fromMarkdownExtensions = [
    ...(data.fromMarkdownExtensions ?? []),
    { enter: { formula: enterFormula }, exit: { formula: exitFormula } },
  ]
}

/** `isBlock`: the formula has its lines for itself. */
function tokenizer(isBlock: boolean, isOpen: boolean): Tokenizer {
  const shapes = isBlock ? APART : [...IN_LINE, ...APART]
  const opening = isBlock ? /^(\$(\$|$)|\\(\[|$))/ : /^(\$|\\([([]|$))/

  return function (effects, ok, nok) {
    let text = ''
    let last = ''
    let isInLine = false

    const start: State = (code) => {
      effects.enter(FORMULA)
      return read(code)
    }

    const read: State = (code) => {
      // The quote or the list item around the formula has ended.
      if (isBlock && last === '\n' && this.parser.lazy[this.now().line]) return nok(code)
      if (CLOSING.includes(last)) {
        if (NUMBER.test(text)) return nok(code)
        if (shapes.some((shape) => shape.test(text))) return isBlock ? restOfLine(code) : afterwards(code)
        if (MONEY.test(text)) return nok(code)
      }
      if (code === null) return isOpen && text.includes('\n') ? end(code) : nok(code)
      if (isBlock && isLineEnd(code)) {
        if (this.interrupt) return end(code)
        if (/\n\s*$/.test(text)) return nok(code)
      }
      last = charOf(code)
      text += last
      if (text.length < 3 && !opening.test(text)) return nok(code)
      take(code)
      return read
    }

    const afterwards: State = (code) =>
      text[1] !== '$' && text[0] === '$' && /\d/.test(charOf(code)) ? nok(code) : end(code)

    const restOfLine: State = (code) => {
      if (code === null || isLineEnd(code)) return end(code)
      if (charOf(code) !== ' ') return nok(code)
      take(code)
      return restOfLine
    }

    const end: State = (code) => {
      endLine()
      effects.exit(FORMULA)
      return ok(code)
    }

    /** The parser wants line ends as tokens of their own. */
    const take = (code: Code) => {
      if (isLineEnd(code)) endLine()
      if (isLineEnd(code)) effects.enter('lineEnding')
      else if (!isInLine) effects.enter(FORMULA_LINE)
      effects.consume(code)
      isInLine = !isLineEnd(code)
      if (!isInLine) effects.exit('lineEnding')
    }

    const endLine = () => {
      if (isInLine) effects.exit(FORMULA_LINE)
      isInLine = false
    }
    return start
  }
}

const isLineEnd = (code: Code) => code !== null && code < -2
/** Line ends, tabs and the blanks that fill them up come as negative numbers. */
const charOf = (code: Code) =>
  code === null ? '' : code < -2 ? '\n' : code < 0 ? ' ' : String.fromCharCode(code)

function enterFormula(this: CompileContext, token: Token): void {
  this.enter({ type: 'formula' } as never, token)
}

function exitFormula(this: CompileContext, token: Token): void {
  const source = this.sliceSerialize(token).trimEnd()
  const className = [/^(\$\$|\\\[)/.test(source) ? 'math-display' : 'math-inline']
  const value = source.replace(/^(\$\$?|\\[([])/, '').replace(/(\$\$?|\\[)\]])$/, '')
  this.stack.at(-1)!.data = {
    hName: 'code',
    hProperties: { className },
    hChildren: [{ type: 'text', value }],
  }
  this.exit(token)
}
