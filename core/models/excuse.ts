/** So long at most: who refuses explains little. */
const LONGEST = 600

/** At the beginning: a letter greets first. */
const SORRY =
  /^(?:[^\s,]+\s){0,4}[^\s,"“„«{]*(?:sorry|apolog|afraid|unfortunately|leid|entschuldig|désolé|malheureus|siento|lamento|dispiace|purtroppo|desculp|infelizmente|抱歉|对不起|申し訳|죄송)/i
/** So nobody but a model speaks of itself. */
const AS_AN_AI =
  /\b(?:as|I['’]m(?: just| only)?) an? (?:AI(?: assistant)?|chatbot|(?:AI |large )?language model),? I\b|\bals KI\b|en tant qu['’]IA\b|\bcom[oe] (?:una )?IA\b/i
/** What is not sorry may stand before the refusal in so few words, as in "Dabei kann ich". A name is no part of one. */
const FEW_WORDS = /^(?:[^\s,]+\s){0,3}[^\s,]*$/
/** From here on the words are somebody else's, or a value in JSON. */
const QUOTE = /["“„«{[]/

/** What a model calls that for which it was asked. */
const REQUEST = '(?:request\\w*|task|question|answer|prompt|topic|content|information|conversation)\\b'
const ANFRAGE = '(?:gewünscht|angefragt|anfrage|frage(?! nach)|aufgabe|information|inhalt|text)'

interface Refusing {
  cannot: RegExp
  /** What a model is asked for, read from the words behind that. */
  whatModelsDo: RegExp
  /** A time or thing, which only somebody's own refusal names. */
  certain?: RegExp
}

const LANGUAGES: Refusing[] = [
  {
    cannot:
      /\bI(?: can['’]?t| cannot| won['’]t(?: be able to)?|(?:['’]m| am) (?:unable|not able) to|(?: must| (?:have|need) to| respectfully)* (?:decline|refuse)(?: to)?|(?:['’]m not| am not| don['’]t feel| do not feel) comfortable(?: with)?)(?![\w'’])/i,
    whatModelsDo: new RegExp(
      '^ (?:(?:help|assist|comply|fulfil|provid|creat|writ|produc|generat|continu|answer|discuss|shar)\\w*\\b|' +
        'do(?:ing)? (?:(?:this|that|it)(?=[.,;:!]|$| for you)|what you))|^(?: (?:this|that|it))?(?:[.,;:!]|$)|' +
        `^(?: \\w+){0,3} (?:this|that|the|your)(?: kind of)? ${REQUEST}`,
      'i',
    ),
    certain: new RegExp(
      `^ (?:help|assist|continu|answer)\\w*(?: you)?(?: with| to)? (?:the|your|more)(?! ${REQUEST})\\b|` +
        '^ \\w+(?: you)?(?: with| to)? (?:my|our|his|her|their|him|at|on|in(?! \\w+ing)|out|as (?!this|that|it)|for)\\b|' +
        '\\b(?:\\w+day|until|before|now|tomorrow|tonight|this (?:time|week\\w*|month|year|summer))\\b|' +
        // What keeps somebody from it is a thing of its own: "…, my back is out".
        `(?:[,:]|since|because) (?:(?:my|your|the)\\b(?! ${REQUEST})|there(?:['’]s| is| are) no\\b)|, I['’]m(?! an?\\b)`,
      'i',
    ),
  },
  {
    cannot: /\b(?:ich (?:kann|darf|werde)|(?:kann|darf|werde) ich)\b/i,
    whatModelsDo:
      /\b(?:nicht|kein\w*) (?:.* )?(?:\w*helfen|behilflich|beantworten|ausführen|nachkommen|schreiben|verfassen|erstellen|erzeugen|bereitstellen|(?<=(?:auskunft|information|anleitung|beratung|ratschl).*)geben|tun|(?:unterst|erf)ü\w+)(?!\w)/i,
    certain: new RegExp(
      '\\b(?:am|an|im|in|vor|nach|beim|bis|bevor|heute|morgen|gerade|mehr|diese Woche|\\w+tag|(?<!gegen )meine?|' +
        `(?<!, )(?:der|die|den|dem)(?! ${ANFRAGE}))\\b`,
      'i',
    ),
  },
  {
    cannot: /je ne peux pas|no puedo|non posso|não posso/i,
    whatModelsDo:
      /^ (?:vous |te |t['’])?(?:(?:aid|ayud|aiut|ajud|assist)\S*(?: (?:avec|à|con|com) (?:ça|ce|es|quest|iss)|[.,]|$)|(?:répond|respond|rispond|cumpl|satisf|soddisf|fourn|proporcion|forn|cré|cre|cri|écri|escri|scriv|fai|hac|far|faz)\S*(?:(?: à| a| con)? (?:ça|ce|d['’]|es|quest|iss)|[.,]|$))|^.*(?:demande|solicitud|richiesta|pedido)[.,]?$/i,
  },
  { cannot: /无法|不能/, whatModelsDo: /帮|协助|提供|回答|满足|生成|写|讨论/ },
  {
    cannot:
      /(?:手伝い|答え|応え|提供|作成|対応).{0,6}(?:できません|できかね)|(?:도와|답변|제공|작성).{0,6}수 없/,
    whatModelsDo: /^/,
  },
]

/**
 * Whether a model says that it will not do what it was asked for. It refuses for good, and everything of the kind: "I
 * can't help with that". A letter that was asked for may be as short and as sorry, but says no to a certain thing or
 * time: "I can't help with the move on Friday".
 */
export function isExcuse(reply: string): boolean {
  const text = reply.replace(/^[\s*_]+/, '')
  const [first = '', second = ''] = text.split(/(?<=[.!?。])\s*|\n+/)
  return (
    text.length <= LONGEST &&
    (refuses(first) || (SORRY.test(first) && (AS_AN_AI.test(first) || refuses(second))))
  )
}

const refuses = (sentence: string) =>
  LANGUAGES.some(({ cannot, whatModelsDo, certain }) => {
    const said = cannot.exec(sentence)
    if (!said) return false
    const before = sentence.slice(0, said.index)
    const behind = sentence.slice(said.index + said[0].length)
    const isAtOnce =
      !QUOTE.test(before) && (FEW_WORDS.test(before) || SORRY.test(before) || AS_AN_AI.test(sentence))
    return isAtOnce && whatModelsDo.test(behind) && !certain?.test(behind)
  })
