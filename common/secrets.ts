/**
 * The one set of rules by which passwords, keys and tokens are told from what surrounds them. Exports, recovery cards
 * and the steps of agents all show code and prose, which must come out as they are.
 */
export const HIDDEN = '[redacted]'

/** Behind the last letter nothing may follow: "tokens" are counted, and "passwordless" is none. */
const NAME = String.raw`(?:pass(?:wor[dt]|wd|phrase|code)|(?<=_)pass|pwd|kennwort|(?:wlan|wi-?fi|wpa2?|netzwerk)[ _-]?(?:schlüssel|key)|mot de passe|contraseña|secret|token|(?:api|access|account|secret|private|auth|signing|encryption)[_ -]?key)(?![\p{L}\d_])`
const QUOTE = String.raw`\\*["'${'`'}]`
/** "token: string = x" and "token: str=x". What is coded as Base64 may end with that sign, and no value follows. */
const TYPED = String.raw`[ \t]*:[ \t]*[\w.[\]<>| ]{1,60}?(?:(?<=[ \t])(?==)|(?==(?:[\w{[(]|["'][^\s),;+}\]])))`
/** Between a name and its value: the end of a quoted or bold name, its type, the sign. */
const SEPARATOR = String.raw`(?:${QUOTE}|\*\*)?[?!]?(?:${TYPED})?[ \t]*(?:=>|:=|[:=]={0,2})(?:\*\*)?[ \t]*(?:[bfru]{1,2}(?=["']))?`
const SCHEME = String.raw`(?:(?:basic|bearer|digest|token)[ \t]+)?`
/** A quoted value ends at its closing mark on the same line, which is escaped like the opening one. */
const VALUE = [
  String.raw`(?<mark>${QUOTE})(?<quoted>(?:(?!\k<mark>)(?:\\.|[^\\\n]))*)\k<mark>`,
  String.raw`(?!${'`'}{3})(?<open>${QUOTE})?(?<plain>(?:[^\s,;"'${'`'})\]}\\]|\\(?!["'nrt]))+)`,
].join('|')
/** In `input("Password: ")` the mark behind the name closes a text that began before it: no value follows. */
const ASKS_FOR_IT = String.raw`(?=${NAME})(?<=(?:^|[\s([{=,:+])[fr]?(?<asked>${QUOTE})[^"'${'`'}\n]{0,200})${NAME}[ \t]*[:=] *\k<asked>(?:[\s),;+\]}]|\.?$|\.\s)`

const NAMED = new RegExp(
  String.raw`(?!${ASKS_FOR_IT})(?<head>(?<name>${NAME}|(?<![\p{L}\d])authorization)${SEPARATOR}${SCHEME})(?:${VALUE})`,
  'giu',
)
const HAS_SCHEME = /(?:basic|bearer|digest|token)[ \t]+$/i
const IS_NAME = new RegExp(`^${NAME}$`, 'iu')
const HAS_NAME = new RegExp(NAME, 'iu')

/** What a key looks like, whatever stands before it. The first group stays. */
const KEYS = [
  /(-----BEGIN (?:[A-Z ]*)PRIVATE KEY(?: BLOCK)?-----)(?:(?:[^-]|-(?!----))+(?=-----END )|(?:(?:\s|\\n)+[A-Za-z\d+/=]{16,})+)/g,
  // A token is looked for once in each run of such characters, however often one seems to begin in it.
  /()(?<![\w-])(?=(?:[\w-]*-)?eyJ)(?=([\w-]+))\2\.[\w-]+\.[\w-]*/g,
  /()\bsk-or-[\w-]{10,}/g,
  /()\bsk-(?=[A-Za-z_-]{0,60}\d)[\w-]{16,}/g,
  /()\b(?:[sr]k_(?:live|test)|whsec)_\w{8,}/g,
  /()\b(?:gh[pousr]|github_pat)_\w{10,}/g,
  /()\bglpat-[\w-]{16,}/g,
  /()\b(?:AKIA|ASIA)[0-9A-Z]{16}\b/g,
  /()\bAIza[\w-]{35}/g,
  /()\bxox[abeprs]-[0-9A-Za-z-]{10,}/g,
  /()\b(?:hf|npm)_[A-Za-z\d]{30,}/g,
  /()\bSG\.[\w-]{10,}\.[\w-]{10,}/g,
  // Passwords on a command line, and as people tell them.
  /(\s--(?:password|passwd|token|api-key|secret)[ \t]+)(?=\S*\d)(?![$<{%-])[^\s"'`]{4,}/g,
  /(\b(?:password|passcode|passwort|kennwort) (?:is|ist|lautet):? ["'`]?)(?!(?:sha|base|md|aes|utf|argon|rsa|[bs]crypt)-?\d)(?=[^\s"'`]*\d)(?=[^\s"'`]*\p{L})[^\s"'`]{5,}(?<![.,;:!?)])/giu,
  // "Zugangsdaten: ann / Sommer2027"
  /(\b(?:zugangsdaten|anmeldedaten|credentials|login(?: data)?)(?:\*\*)?:(?:\*\*)? *[^\s/]{1,100} \/ )(?=[^\s"'`]*\d)(?=[^\s"'`]*\p{L})[^\s"'`]{5,}(?<![.,;:!?)])/giu,
  /(\bBearer[ \t]+)(?=[\w.~+/-]*\d)[\w.~+/=-]{8,}/gi,
]
/** Characters around a value that tell what it is. */
const NEAR = 200
const ADDRESS_WITH_PASSWORD = /(:\/\/[^\s:/@"'`]{0,200}:)([^\s/@"'`]{1,200})(?=@)/g

/** What documentation and code write in place of a value. */
const STAND_IN =
  /^(?:\[redacted\]?|\[[a-z _-]+\]|<.*|\$[{(].*|\$[A-Z_][A-Z\d_]*|\{.*|%\w+%|your\b\D*|your[-_]\D*|[*•x.…_-]*)$/i
const TYPE =
  /^(?:str|string|text|int|integer|number|float|bool|boolean|bytes|char|varchar|any|unknown|object|void|optional|self|this|new|await|async|function|lambda|null|nil|none|undefined|true|false|yes|no|not|required|missing|invalid|incorrect|wrong|empty|expired|hidden|unset|bearer|basic)$/i
const CALL_OR_ITEM = /^[\p{L}_$][\w$]*(?:(?:\??\.|::)[\p{L}_$][\w$]*)*[([<{]/u
const MEMBER = /^[a-z_$]+(?:(?:\??\.|::)[a-z_$]+)+$/i
/** A word written as names in programs are, and passwords hardly ever: userInput, user_input. */
const VARIABLE = /^_*[a-z]+(?:(?:_[a-z]+)+|(?:[A-Z][a-z]+)+)$/
/** "Words per token: 0.75" */
const AMOUNT = /^[$€£]?\d{1,5}(?:\.\d+)?%?$/
const WORDS = /^\p{L}+(?:[-'’/.]\p{L}+)*$/u

export const isSecretName = (name: string): boolean => HAS_NAME.test(name) || /^authorization$/i.test(name)

/** `onHidden` is called for each that is hidden. A text may pass through here twice. */
export function hideSecretValues(text: string, onHidden = () => {}): string {
  const hidden = (before = '', behind = '') => {
    onHidden()
    return before + HIDDEN + behind
  }
  return KEYS.reduce((rest, key) => rest.replace(key, (_, before) => hidden(before)), text)
    .replace(ADDRESS_WITH_PASSWORD, (all, before, password) =>
      STAND_IN.test(password) ? all : hidden(before),
    )
    .replace(NAMED, (all, ...match) => {
      const [at, whole, found]: [number, string, Record<string, string>] = match.slice(-3) as any
      const { head, mark, quoted, open = '', plain } = found
      if (mark) return isSecretText(quoted) ? hidden(head + mark, mark) : all
      const before = whole.slice(Math.max(0, at - NEAR), at)
      const behind = whole.slice(at + all.length, at + all.length + NEAR)
      return isSecretWord(plain, { ...found, before, behind }) ? hidden(head + open) : all
    })
}

/** A sentence about a password is none: "Enter your password". */
function isSecretText(text: string): boolean {
  const value = text.replace(/^(?:basic|bearer|token)\s*/i, '')
  if (!value.trim() || STAND_IN.test(value) || TYPE.test(value) || IS_NAME.test(value)) return false
  return !(/\s/.test(value) && HAS_NAME.test(value))
}

/** In code, what stands without quotes is a type, a name or a call. In settings and in prose it is the secret. */
function isSecretWord(word: string, { head, name, before, behind }: Record<string, string>): boolean {
  const value = word.replace(/^[&*?]+|[!?.:|]+$/g, '')
  if (STAND_IN.test(value) || TYPE.test(value) || IS_NAME.test(value)) return false
  if (HAS_SCHEME.test(head)) return true
  if (CALL_OR_ITEM.test(value) || MEMBER.test(value) || VARIABLE.test(value) || /==/.test(head)) return false
  const isInCall = /\w\([^()\n]*$/.test(before)
  if (/[^\s=]=$/.test(head) && !isInCall) return true
  if (/token/i.test(name) && AMOUNT.test(value)) return false
  const endsHere = /^[ \t]*(?:[\n,;]|$)/.test(behind)
  return !WORDS.test(value) || (endsHere && !isInCall)
}
