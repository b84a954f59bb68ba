/** The search over chats and files: what does it find? */
import type { Program } from '../program.ts'

// biome-ignore format: each use is a line
const SAID = [
  ['Which wine goes with fish?', 'A dry **Riesling**, or a Grüner Veltliner.'],
  ['How full is the tank?', 'The tank is full.'],
  ['Fuel costs last month', 'You paid 183,70 € for fuel.'],
  ['Schuhgröße von Ella?', 'Ella hat Schuhgröße 34.'],
  ['Müller rechnung', 'Die Rechnung von Müller ist 3,70 € zu hoch.'],
  ['What is the IBAN of the club?', 'DE02 1203 0000 0000 2020 51'],
  ['Plan the trip to Rome', 'Day 1: Colosseum. Day 2: Vatican. Hotel: Casa Bella, room 12.'],
  ['Explain TCP', 'TCP is a protocol. See [the RFC](https://www.rfc-editor.org/rfc/rfc9293).'],
  ['poem about the sea', 'The sea is blue,\nthe sky is, too.'],
  ['Does Soeren eat nuts?', 'No, Sören has a nut allergy.'],
  ['Compare phones', '| Phone | Price |\n|---|---|\n| A1 | 300 |\n| B2 | 400 |'],
]

// biome-ignore format: each use is a line
const FILES = { 'contract.txt': 'The contract ends on 30 June 2026. Fee (north bank): 12 €.', 'Rezept.txt': 'Brötchen backen: 500 g Mehl, Hefe.' }

// biome-ignore format: each use is a line
const WORDS = [
  'wine fish', 'riesling', 'full', 'fuel', 'schuhgroesse', 'schuhgröße', 'mueller', 'muller', 'Müller', '3,70', '183,70', '3.70', 'IBAN', 'DE02', '2020', 'rome', 'room 12', '12', 'tcp', 'rfc9293', 'blue sky',
  'soeren', 'sören', 'Soren', 'phone price', 'A1', '300', 'contract', '30 June', 'north bank', 'Brötchen', 'broetchen', 'brotchen', 'mehl hefe', 'xyzzy', 'blu', 'colos', 'poem', 'the sea', 'Hotel', 'wein', 'hotel casa', 'B2 400', 'nut allergy', 'trip',
]
export const uses = Object.fromEntries(WORDS.map((words) => [words, words]))

export async function setUp(program: Program) {
  for (const [says, answer] of SAID) {
    const { chat } = await program.turn(says, [answer])
    await program.patch(`/api/chats/${chat}`, { title: says })
  }
  for (const [name, text] of Object.entries(FILES)) await program.upload(name, text)
}

export async function use(program: Program, words: string) {
  const { results, isNear } = await program.get(`/api/search?q=${encodeURIComponent(words)}`)
  const hits = results.map(({ type, title, snippet }: any) => `${type} ${title}: ${snippet ?? ''}`)
  return [isNear ? 'only something like it:' : '', ...hits].join('\n') || 'nothing'
}
