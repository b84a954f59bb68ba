/** The button is below each answer. */
const ALOUD =
  'If the user wants to hear a text: no tool reads aloud. Write the whole text as your answer, and say that "Read reply aloud" below it reads it out.'

const ASKS_ALOUD = [
  /\b(?:aloud|out loud|vorlesen|en voz alta|ad alta voce)\b|(?:^|\s)à (?:voix )?haute/i,
  // But not "Read what Tom wrote to me", nor "Read the mail and explain it to me".
  /\bread (?:me \w|(?:(?!(?:and|wrote|sent|said|gave) )\w+ ){0,5}to me\b)/i,
  /\bread (?:(?:it|this|that|the|my)(?: (?!and |to )\w+){0,3} )?out\b(?! of|\.\w)/i,
  // "Lies das vor", but not "Lies das vor dem Treffen".
  /\blies(?:t du)? (?:mir|uns)\b[^.?!\n]{0,60}\bvor\b|\blies\b(?:(?! und )[^.?!\n]){0,60}\bvor(?= (?:bitte|und)\b|\s*(?:[,.?!\n]|$))/i,
]

/** What goes with a question of somebody who wants to listen. */
export const readAloudBlock = (userText: string): string =>
  ASKS_ALOUD.some((asks) => asks.test(userText)) ? `\n\n## Reading aloud\n${ALOUD}` : ''
