import { expect, test } from 'vitest'
import { buildPptx } from '../../../../core/decks/pptx.ts'
import { zip } from '../../../fakes/office-files.ts'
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
    { op: 'set_slide_bullets', slide: 'Costs', bullets: ['About Costs', 'In between', 'More'] },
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
  expect(part('ppt/slides/slide4.xml')).toMatch(
    / i="1"[^>]*>(?:(?!<a:t>).)*<a:t>Any<.* b="1"[^>]*>(?:(?!<a:t>).)*<a:t>questions</s,
  )
  // The first slide took its notes along; no other part of the design was touched.
  expect(changed.filter((name) => !/slides\/|^ppt\/presentation|_rels\/presentation/.test(name))).toEqual([
    '[Content_Types].xml',
    'ppt/notesSlides/notesSlide1.xml',
    'ppt/notesSlides/_rels/notesSlide1.xml.rels',
  ])
  expect(await faultsOf(bytes, 'pptx')).toEqual([])
})

test('words that stand on a slide already can be made bold, and a title keeps its look', async () => {
  const file = buildPptx({ title: 'Talk', slides: [{ title: 'Plan', bullets: ['Due on 30 April', 'More'] }] })
  const bullets = ['Due on **30 April**', 'More']
  const { bytes, ir, part } = edit(
    file,
    'pptx',
    { op: 'set_slide_bullets', index: 0, bullets },
    { op: 'set_slide_title', index: 0, title: '**Plan** B' },
  )
  expect(ir.slides).toMatchObject([{ title: 'Plan B', bullets: ['Due on 30 April', 'More'] }])
  const slide = part('ppt/slides/slide1.xml')
  expect(slide).toMatch(/<a:t>Due on <\/a:t><\/a:r><a:r><a:rPr[^>]* b="1"[^>]*>(?:(?!<a:t>).)*<a:t>30 April</)
  expect(slide).toContain('<a:t>Plan B</a:t>')
  expect(await faultsOf(bytes, 'pptx')).toEqual([])
})

test('a table on a slide is written as in a chat: it comes, grows and shrinks', async () => {
  const table = (...rows: string[]) => ['| Item | Sum |', '|---|---|', ...rows]
  const slides = [
    { title: 'Costs', bullets: ['Gas', 'Rent'] },
    { title: 'Talk', bullets: ['Hi'] },
  ]
  const file = buildPptx({ title: 'Talk', slides })
  const bullets = (index: number, ...bullets: string[]) => ({ op: 'set_slide_bullets', index, bullets })
  const first = edit(
    file,
    'pptx',
    bullets(0, 'A month:', table('| Gas | **50 €** |', '| Rent | 900 € |').join('\n')),
    { op: 'add_slide', title: 'Income', bullets: table('| Job | 990 € |') },
  )
  expect(await faultsOf(first.bytes, 'pptx')).toEqual([])
  const textsOf = ({ ir }: typeof first) => ir.slides.map(({ bullets }) => bullets)
  expect(textsOf(first)).toEqual([
    ['A month:', 'Item\tSum', 'Gas\t50 €', 'Rent\t900 €'],
    ['Hi'],
    ['Item\tSum', 'Job\t990 €'],
  ])
  const next = edit(
    first.bytes,
    'pptx',
    bullets(
      0,
      'A month:',
      ...table('| Gas | 60 € |', '| Rent | 900 € |', '| Phone | 9 € |', '| Bus | 40 € |'),
    ),
    bullets(2, 'Item\tSum'),
  )
  expect(await faultsOf(next.bytes, 'pptx')).toEqual([])
  expect(textsOf(next)).toEqual([
    ['A month:', 'Item\tSum', 'Gas\t60 €', 'Rent\t900 €', 'Phone\t9 €', 'Bus\t40 €'],
    ['Hi'],
    ['Item\tSum'],
  ])
  expect(() => edit(next.bytes, 'pptx', bullets(2, 'Item | Sum', 'Job | 990 €'))).toThrow(
    'slide 3 has a table there. Give each of its rows with a tab between the cells, as in "Item\tSum"',
  )
})

const shape = (place: string, look: string, ...lines: string[]) =>
  `<p:sp><p:nvSpPr><p:cNvPr id="2" name=""/><p:nvPr>${place}</p:nvPr></p:nvSpPr><p:spPr/><p:txBody>${lines.map((words) => `<a:p><a:r>${look}<a:t>${words}</a:t></a:r></a:p>`).join('')}</p:txBody></p:sp>`
const TITLE = '<p:ph type="title"/>'
const BODY = '<p:ph idx="1"/>'
const slideOf = (...content: string[]) =>
  `<p:sld xmlns:a="a" xmlns:p="p" xmlns:r="r"><p:cSld><p:spTree><p:nvGrpSpPr/><p:grpSpPr/>${content.join('')}</p:spTree></p:cSld></p:sld>`

/** A presentation whose slides have the layouts of those numbers. */
function talk(slides: [string, number][]) {
  const list = (...references: [string, string][]) =>
    `<Relationships>${references.map(([type, target], i) => `<Relationship Id="rId${i + 1}" Type="x/${type}" Target="${target}"/>`).join('')}</Relationships>`
  const entries = slides.map((_, i) => `<p:sldId id="${256 + i}" r:id="rId${i + 1}"/>`).join('')
  return zip({
    '[Content_Types].xml': '<Types></Types>',
    'ppt/presentation.xml': `<p:presentation xmlns:p="p" xmlns:r="r"><p:sldIdLst>${entries}</p:sldIdLst><p:sldSz cx="9000" cy="5000"/></p:presentation>`,
    'ppt/_rels/presentation.xml.rels': list(
      ...slides.map((_, i): [string, string] => ['slide', `slides/slide${i + 1}.xml`]),
    ),
    ...Object.fromEntries(
      slides.flatMap(([xml, layout], i) => [
        [`ppt/slides/slide${i + 1}.xml`, xml],
        [
          `ppt/slides/_rels/slide${i + 1}.xml.rels`,
          list(['slideLayout', `../slideLayouts/slideLayout${layout}.xml`]),
        ],
        [`ppt/slideLayouts/slideLayout${layout}.xml`, '<p:sldLayout xmlns:p="p"></p:sldLayout>'],
      ]),
    ),
  })
}

test('a new slide looks like the nearest that has only a title and a text', () => {
  const [small, large] = ['<a:rPr sz="1800"/>', '<a:rPr sz="4400"/>']
  const file = talk([
    [slideOf(shape(TITLE, large, 'Bees'), shape(BODY, large, 'A talk')), 1],
    [slideOf(shape(TITLE, small, 'Honey'), shape(BODY, small, 'Sweet', 'Golden')), 2],
    [slideOf(shape(TITLE, large, 'Hive'), shape(BODY, large, 'Beside a picture'), '<p:pic/>'), 1],
    [slideOf(shape(TITLE, large, 'Thanks'), shape(BODY, large, 'Bye')), 1],
  ])
  const { part } = edit(file, 'pptx', {
    op: 'add_slide',
    title: 'Wax',
    bullets: ['Melts', 'Burns'],
    after: 'Honey',
  })
  expect(part('ppt/slides/slide5.xml')).toBe(
    slideOf(shape(TITLE, small, 'Wax'), shape(BODY, small, 'Melts', 'Burns')),
  )
  expect(part('ppt/slides/_rels/slide5.xml.rels')).toContain('slideLayout2.xml')
})

test('the points of a new slide do not stand in the small box of a caption', () => {
  const caption = shape(BODY, '', 'Spring').replace(
    '<p:spPr/>',
    '<p:spPr><a:xfrm><a:ext cx="2000" cy="600"/></a:xfrm></p:spPr>',
  )
  const full = (title: string, ...lines: string[]) =>
    slideOf(shape(TITLE, '', title), shape(BODY, '', ...lines))
  const file = talk([
    [full('Honey', 'Sweet'), 1],
    [slideOf(shape(TITLE, '', 'Hive'), caption), 2],
  ])
  const { part } = edit(file, 'pptx', { op: 'add_slide', title: 'Wax', bullets: ['Melts'], after: 'Hive' })
  expect(part('ppt/slides/slide3.xml')).toBe(full('Wax', 'Melts'))
})

test('a new slide looks like the others where a program has drawn them out of text boxes', () => {
  const bar = '<p:sp><p:nvSpPr><p:nvPr/></p:nvSpPr><p:spPr/></p:sp>'
  const drawn = (...[title, ...lines]: string[]) =>
    slideOf(bar, shape('', '<a:rPr sz="4400"/>', title), shape('', '', ...lines))
  const file = talk([
    [slideOf(shape('', '', 'Bees'), shape('', '', 'A talk')), 1],
    [slideOf('<p:pic/>'), 1],
    [drawn('Honey', 'Sweet', 'Golden'), 1],
  ])
  const { part } = edit(file, 'pptx', { op: 'add_slide', title: 'Wax', bullets: ['Melts'], after: 'Bees' })
  expect(part('ppt/slides/slide4.xml')).toBe(drawn('Wax', 'Melts'))
})

test('a slide is renamed where its title is seen, be it in a text box above an empty place for one', () => {
  const rename = (xml: string) =>
    edit(talk([[xml, 1]]), 'pptx', { op: 'set_slide_title', index: 0, title: 'Wax' }).part(
      'ppt/slides/slide1.xml',
    )
  const [free, text] = [shape(TITLE, '', ''), shape(BODY, '', 'Sweet')]
  expect(rename(slideOf(shape('', '', 'Honey'), free, text))).toBe(slideOf(shape('', '', 'Wax'), free, text))
  expect(rename(slideOf(free, text))).toBe(slideOf(shape(TITLE, '', 'Wax'), text))
})
