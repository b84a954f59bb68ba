import { expect, test } from 'vitest'
import { buildPptx } from '../../../../core/decks/pptx.ts'
import { faultsOf } from '../validator.ts'
import { edit } from './edited-files.ts'

test('slides change their texts, come and go, and the presentation stays valid', async () => {
  const slides = ['Plan', 'Costs', 'End'].map((title) => ({
    title,
    bullets: [`About ${title}`, 'More'],
    notes: title,
  }))
  const file = buildPptx({ title: 'Talk', slides })
  const { bytes, ir, changed, part } = edit(
    file,
    'pptx',
    { op: 'set_slide_bullets', index: 1, bullets: ['About Costs', 'In between', 'More'] },
    { op: 'remove_slide', index: 0 },
    { op: 'add_slide', title: 'Thanks', bullets: ['*Any* **questions**?'] },
    { op: 'add_slide', title: 'Taxes', bullets: ['19 %', '  - 7 % on food'], after: 'Costs' },
    { op: 'set_slide_title', index: 0, title: 'Prices' },
  )
  expect(ir.slides.map(({ title, bullets }) => [title, ...bullets])).toEqual([
    ['Prices', 'About Costs', 'In between', 'More'],
    ['Taxes', '19 %', '7 % on food'],
    ['End', 'About End', 'More'],
    ['Thanks', 'Any questions?'],
  ])
  expect(part('ppt/slides/slide5.xml')).toContain('<a:p><a:pPr lvl="1"/><a:r><a:t>7 % on food</a:t>')
  // The first slide took its notes along; no other part of the design was touched.
  expect(changed.filter((name) => !/slides\/|^ppt\/presentation|_rels\/presentation/.test(name))).toEqual([
    '[Content_Types].xml',
    'ppt/notesSlides/notesSlide1.xml',
    'ppt/notesSlides/_rels/notesSlide1.xml.rels',
  ])
  expect(await faultsOf(bytes, 'pptx')).toEqual([])
  const table = ['| Item | Sum |\n|---|---|\n| Gas | 50 |']
  expect(() => edit(file, 'pptx', { op: 'add_slide', title: 'Costs', bullets: table })).toThrow(
    'cannot have a table',
  )
})
