import { expect, test } from 'vitest'
import { buildCompliance, complianceCsv, coveragePct } from '../../../core/bids/compliance.ts'
import { enforcePricingGuard, pricingToCsv } from '../../../core/bids/pricing.ts'
import { completeProposal } from '../../../core/bids/proposal.ts'
import { parseExtraction } from '../../../core/bids/requirements.ts'

test.each([
  ['It is $1,200.00.', '$1,200.00', 'It is $1,200.00.'],
  ['$950, then $950.', 'about $950', '$950, then $950.'],
  ['$12 a day', '$1200', '$12 [CONFIRM] a day'],
  ['$1,200.5 or $1,200', '$1,200.50', '$1,200.5 [CONFIRM] or $1,200 [CONFIRM]'],
  ['$1.2M, $50k, $50 or $7kg', '$50k', '$1.2M [CONFIRM], $50k, $50 [CONFIRM] or $7 [CONFIRM]kg'],
  ['**$950** [CONFIRM]', '', '**$950** [CONFIRM]'],
  ['$5 $9, in $, or €7', '', '$5 [CONFIRM] $9 [CONFIRM], in $, or €7 [CONFIRM]'],
  [
    'Tiles 12,400 EUR, a crane €3,100, in 2026 2 800 € more',
    '€12,400',
    'Tiles 12,400 EUR, a crane €3,100 [CONFIRM], in 2026 2 800 € [CONFIRM] more',
  ],
  [
    "CHF 12'000, £9 or 300 zł; try 30 days, see R12",
    "12'000 CHF",
    "CHF 12'000, £9 [CONFIRM] or 300 zł [CONFIRM]; try 30 days, see R12",
  ],
  [
    '£3.2 million, 3 million euros, 500 元 or Rs. 500; 1 元旦',
    '£3.2',
    '£3.2 million [CONFIRM], 3 million euros [CONFIRM], 500 元 [CONFIRM] or Rs. 500 [CONFIRM]; 1 元旦',
  ],
])('the guard reads "%s" with the notes "%s"', (text, notes, guarded) => {
  expect(enforcePricingGuard(text, notes)).toBe(guarded)
  expect(enforcePricingGuard(guarded, notes)).toBe(guarded)
})

test.each([
  ['```json\n[{"clause": " One "}]\n```', ['One']],
  ['Here: {"requirements": [{"text": "One"}, {"text": " "}, "Two", null]} [sic]', ['One']],
  ['{"items": [{"requirement": "One"}], "pages": [1]}', ['One']],
  ['{"requirements": []}', []],
  ['{"requirements": [{"text": "One"}, {"text": "Cut o', undefined],
  ['{"pages": [1]}', undefined],
])('an extraction is read from %s', (reply, texts) => {
  expect(parseExtraction(reply)?.map(({ text }) => text)).toEqual(texts)
})

test('only whole ids are citations, and a tender cannot put a formula into the matrix', () => {
  const [found] = parseExtraction('[{"text": "=HYPERLINK(1)\\nnow", "mustHave": true}]')!
  const matrix = buildCompliance([{ id: 'R1', ...found }], [{ key: 'a', title: 'A', text: 'R10, PR1' }])
  expect([coveragePct(matrix), coveragePct([])]).toEqual([0, 100])
  expect(complianceCsv(matrix)).toContain(`\nR1,RFP,"'=HYPERLINK(1)\nnow",must_have,,true,missing,\n`)
})

test('rows beside the pricing table are the pricing file, but for formulas', () => {
  const pricing = '| Deck | $9 |\r\n\r\n```csv\nitem,amount\n"Deck","$9"\n```'
  expect(pricingToCsv(pricing, '')).toBe('item,amount\n"Deck","$9 [CONFIRM]"\n')
  const wordy = `Here it is, as asked:\n${pricing}\nLet me know, please!`
  expect(pricingToCsv(wordy, '$9')).toBe('item,amount\n"Deck","$9"\n')
  expect(pricingToCsv('Here it is, as asked:\n| Deck | $9 |', '$9')).toBe('item,amount,notes\nDeck,$9\n')
  const total = '| Deck | $9 |\n\nTotal: $9, without tax'
  expect(pricingToCsv(total, '$9')).toBe('item,amount,notes\nDeck,$9\n')
  expect(pricingToCsv('"=LINK(""a"")","oak, -oiled",@b', '')).toBe(`"'=LINK(""a"")","oak, -oiled","'@b"\n`)
})

test.each([
  ['Offer', '$9', 'Offer\n\n## Pricing\n$9 [CONFIRM]\n\n## Missing or assumed\n- None'],
  [
    '## Pricing\nLater\n## Missing or Assumed',
    '$9',
    expect.stringMatching(/Assumed\n\n## Pricing\n\$9 \[CONFIRM]$/),
  ],
  [
    '## Pricing\n[CONFIRM]\n## Missing or assumed',
    '[CONFIRM]',
    '## Pricing\n[CONFIRM]\n## Missing or assumed',
  ],
  [
    '## Preise\n| Dach | 900 € [CONFIRM] |\n## Missing or assumed',
    '| Dach | 900 € |',
    '## Preise\n| Dach | 900 € [CONFIRM] |\n## Missing or assumed',
  ],
])('a proposal gets what it lacks, once: %j', (merged, pricing, whole) => {
  const cp = { today: '', pricing, compliance: [] }
  expect(completeProposal(merged, { cp, pricingNotes: '' })).toEqual(whole)
})
