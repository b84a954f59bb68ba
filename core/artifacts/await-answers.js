/**
 * A sandbox can't hold a script until somebody has answered, but an "async" function can wait. So where one asks, it
 * becomes that: `confirm(…)` turns into `await confirm.answer(…)`, and its callers wait in the same way. Which function
 * it is need not be guessed: an "await" in another place cannot be read, and `canBeRead` says so. What cannot wait, such
 * as a constructor or what runs while the page loads, stays as it is.
 *
 * `names` gets the functions that wait by now, for whoever calls them from elsewhere. Both functions travel as text, so
 * they refer to nothing outside.
 */
export function awaitAnswers(script, canBeRead, names = new Set()) {
  const QUESTION = /(?<![\w$.])(?:window\.)?(?:confirm|prompt)(?=\()/g
  /** Where a function begins, or another block; where one ends; and a function that is only an expression. */
  const BLOCK_OR_ARROW =
    /(?<![\w$])(?:(?:function\b[^()]*|#?[\w$]+\s*)?\([^()]*\)|[\w$]+)\s*(?:=>\s*)?\{|[{}]|(?<![\w$])(?:\([^()]*\)|[\w$]+)\s*=>/g
  const QUOTED_OR_BRACKET = /'(?:\\.|[^'\\\n])*'|"(?:\\.|[^"\\\n])*"|`(?:\\[\s\S]|[^`\\])*`|[()]/g
  /** Something is done at once with what a call brings. */
  const IS_READ = /^\s*(?:\?\.|[.[])/
  const NAME_BEHIND = /(?:function\s+)?(?!function\b)(#?[\w$]+)\s*\(/y
  const NAME_BEFORE = /(?<=(#?[\w$]+)['"]?\s*[=:]\s*)/y
  const IN_TABLE = /(?<=[\w$'"]\s*:\s*)/y
  const RUNS_AT_ONCE = /(?<=(?<![\w$])\()/y

  const patternOf = (name) => name.replaceAll('$', '\\$')
  /**
   * Things of the page, such as a list, may have a function of that name, too: there only what is used is waited for. To
   * look back from a letter only keeps a script with long gaps quick.
   */
  const callsOf = (name) =>
    new RegExp(
      `(?:(?<![\\w$.#])(?:this\\.)?|(?=[\\w$])(?<=(?:[!(&|=?:]|return)\\s*)(?:[\\w$]+\\.)+)${patternOf(name)}(?=\\()`,
      'g',
    )
  const foundAt = (pattern, at) => {
    pattern.lastIndex = at
    return pattern.exec(script)
  }
  const nameAt = (at) => (foundAt(NAME_BEHIND, at) ?? foundAt(NAME_BEFORE, at))?.[1]
  const canWait = (at, place) => {
    const name = nameAt(at)
    const isFound = (before, after) => name && new RegExp(before + patternOf(name) + after).test(script)
    if (foundAt(RUNS_AT_ONCE, at) || isFound('\\bnew ', '\\b')) return false
    // Who takes a check from a table of them calls it by no name, and would take the promise for a yes.
    const isChecked =
      foundAt(IN_TABLE, at) && !/^on/i.test(name) && /(?:=>|return)[^;{}]*$/.test(script.slice(at, place))
    return !isChecked || isFound('\\b', '\\(')
  }
  /** Where the functions around a place may begin, the nearest first. */
  const functionsAround = (place) => {
    const open = []
    let arrow = 0
    for (const { 0: found, index } of script.slice(0, place).matchAll(BLOCK_OR_ARROW)) {
      if (found === '}') open.pop()
      else if (found.endsWith('{')) open.push(index)
      else arrow = index
    }
    return [arrow, ...open.reverse()].filter((at) => canWait(at, place))
  }
  const endOfCall = (from) => {
    for (let depth = 0, at = from; ; at = QUOTED_OR_BRACKET.lastIndex) {
      const [sign] = foundAt(QUOTED_OR_BRACKET, at) ?? []
      if (sign === '(') depth++
      if (!sign || (sign === ')' && !--depth)) return QUOTED_OR_BRACKET.lastIndex || script.length
    }
  }

  const calls = [QUESTION, ...Array.from(names, callsOf)]
  for (const call of calls) {
    for (let found = call.exec(script); found; found = call.exec(script)) {
      const { 0: called, index } = found
      // In a text or a comment even this can be read.
      if (canBeRead(`${script.slice(0, index)} # ${script.slice(index)}`)) continue
      const end = endOfCall(index + called.length)
      // Brackets only where they are needed: at the start of a line they would call what stands above it.
      const [open, close] = IS_READ.test(script.slice(end, end + 20)) ? '()' : ['', '']
      const waits = `${open}await ${called}${call === QUESTION ? '.answer' : ''}`
      const rest = waits + script.slice(index + called.length, end) + close + script.slice(end)
      const changed = (at) =>
        script.slice(0, at) + (at < index ? 'async ' : '') + script.slice(at, index) + rest
      const place = [index, ...functionsAround(index)].find((at) => canBeRead(changed(at)))
      if (place === undefined) continue
      const name = place < index && nameAt(place)
      script = changed(place)
      call.lastIndex = index + waits.length + (place < index ? 'async '.length : 0)
      if (!name || names.has(name)) continue
      names.add(name)
      calls.push(callsOf(name))
    }
  }
  return script
}

/** The same for a page: for its scripts, and for what its elements do by an attribute, also where a script writes that. */
export function awaitAnswersIn(page, canBeRead) {
  const QUESTION = /(?<![\w$.])(?:window\.)?(?:confirm|prompt)(?=\()/g
  const HANDLER = /(\son[a-z]+\s*=\s*(\\?["']))([\s\S]*?)\2/gi
  const SCRIPT = /(<script(?![^>]*\ssrc)[^>]*>)([\s\S]*?)(?=<\/script)/gi
  const inFunction = (code) => canBeRead(`() => {${code}\n}`)
  const inWaiting = (code) => canBeRead(`async () => {${code}\n}`)
  const inHandlers = (page, change) =>
    page.replace(HANDLER, (all, start, quote, code) => {
      const changed = change(code)
      const work = `(async () => {${changed}})().then((goesOn) => goesOn === false && event.preventDefault())`
      return changed === code ? all : start + work + quote
    })

  const names = new Set()
  // What a script puts together can't be read yet.
  const asking = inHandlers(page, (code) =>
    code.search(QUESTION) < 0 || !inFunction(code)
      ? code.replace(QUESTION, 'await $&.answer')
      : awaitAnswers(code, inWaiting),
  )
  const waiting = asking.replace(
    SCRIPT,
    (_, tag, script) => tag + awaitAnswers(script, /\bmodule\b/i.test(tag) ? inWaiting : inFunction, names),
  )
  if (!names.size) return waiting
  // Only who goes by what they bring.
  const uses = new RegExp(`(?<=[!(&|=?:]\\s*)(?:${[...names].join('|').replaceAll('$', '\\$')})(?=\\()`, 'g')
  return inHandlers(waiting, (code) => code.replace(uses, 'await $&'))
}
