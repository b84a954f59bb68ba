import { expect, test } from 'vitest'
import { validateDeck } from '../../../core/decks/model.ts'

const slide = { title: 'Aim', bullets: ['Grow'] }
const deck = (...slides: unknown[]) => ({ title: 'Plan', slides })
const lenient = (input: unknown) => validateDeck(input, { clamp: true })

test.each([
  [[], 'Deck must be an object.'],
  [{ ...deck(slide), title: ' \n' }, 'Deck title is required.'],
  [{ title: 'Plan', slides: 'one' }, 'Deck must have a slides array.'],
  [deck(), 'Deck must have at least one slide.'],
  [deck(slide, null), 'Slide 2 must be an object.'],
])('beyond repair: %j', (input, sentence) => {
  expect(() => validateDeck(input)).toThrow(sentence)
  expect(() => lenient(input)).toThrow(sentence)
})

test.each([
  [
    'Unknown theme " Neon". Use one of: midnight, light, forest, sunset',
    { ...deck(slide), theme: ' Neon' },
    { theme: 'midnight' },
  ],
  ['Deck must have at most 30 slides.', deck(...Array(31).fill(slide)), { slides: Array(30).fill(slide) }],
  ['Slide 2 title is required.', deck(slide, { bullets: [] }), deck(slide, { title: 'Slide 2' })],
  ['Slide 1 bullets must be an array.', deck({ title: 'Aim' }), deck({ bullets: [] })],
  [
    'Slide 1 bullets must be an array.',
    deck({ title: 'Aim', bullets: '- One\n\n* Two' }),
    deck({ bullets: ['One', 'Two'] }),
  ],
  [
    'Slide 1 title is required.',
    deck({ bullets: ['Costs', '| Item | 2027 |\n|---|---:|\n| Seeds | 40 |', '| Water | 90 |'] }),
    deck({ title: 'Slide 1', bullets: ['Costs', 'Item · 2027', 'Seeds · 40', 'Water · 90'] }),
  ],
  [
    'Slide 1 must have at most 8 bullets.',
    deck({ ...slide, bullets: [...'123456789'] }),
    deck({ bullets: [...'12345678'] }),
  ],
  [
    'Slide 1 has an invalid layout "grid". Use one of: title, title-content, section',
    deck({ ...slide, layout: 'grid' }),
    deck({ layout: 'title-content' }),
  ],
])('a person is told "%s", and a model is corrected', (sentence, input, repaired) => {
  expect(() => validateDeck(input)).toThrow(sentence)
  expect(lenient(input)).toMatchObject(repaired)
})

test('texts are tidied and cut, and gaps are filled', () => {
  const first = { id: 'mine', title: 7, bullets: [...'1234567', ' ', 'x'.repeat(400)], notes: ' One\r\nTwo ' }
  const second = { title: 'Aim', bullets: [{ text: 'Grow' }], notes: ['Say', 'this.'] }
  const source = { type: 'web', chatId: 'c_1', secret: 1 }
  expect(
    validateDeck({ ...deck(first, second), title: ' Our\n plan ', theme: 'FOREST', id: 'd_1', source }),
  ).toEqual({
    title: 'Our plan',
    audience: '',
    goal: '',
    theme: 'forest',
    slides: [
      {
        id: 'mine',
        title: '7',
        bullets: [...'1234567', 'x'.repeat(300)],
        notes: 'One\nTwo',
        layout: 'title',
      },
      {
        id: expect.stringMatching(/^s_/),
        title: 'Aim',
        bullets: ['Grow'],
        notes: 'Say this.',
        layout: 'title-content',
      },
    ],
    source: { type: 'request', chatId: 'c_1' },
  })
})
