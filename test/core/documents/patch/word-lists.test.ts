import { expect, test } from 'vitest'
import { zip } from '../../../fakes/office-files.ts'
import { edit, LISTS, run } from './edited-files.ts'

test('a point taken out of a list leaves no empty one, and a picture stays', () => {
  const point = (content: string) => `<w:p><w:pPr><w:numPr/></w:pPr>${content}</w:p>`
  const picture = '<w:r><w:drawing/></w:r>'
  const [first, second, third] = [point(run('One')), point(run('Two')), point(run('Three') + picture)]
  const document = (...points: string[]) =>
    `<w:document xmlns:w="w"><w:body>${points.join('')}</w:body></w:document>`
  const file = zip({ 'word/document.xml': document(first, second, third) })
  const { part, diff } = edit(
    file,
    'docx',
    { op: 'replace_paragraph', index: 0, text: '' },
    { op: 'replace_paragraph', index: 1, text: 'Zwei' },
    { op: 'replace_paragraph', find: 'Three', text: '' },
  )
  expect(part('word/document.xml')).toBe(document(point(run('Zwei')), third.replace('Three', '')))
  expect(diff).toContain('paragraph 0 "One" removed')
  const beside = { op: 'add_paragraph', text: 'Half', after: 'One' }
  expect(edit(file, 'docx', { op: 'replace_paragraph', find: 'Two', text: '' }, beside).diff).toContain(
    'between "One" and "Three"',
  )
})

test('a new list is not counted with another that stands elsewhere', () => {
  const step = `<w:p><w:pPr><w:numPr><w:numId w:val="2"/></w:numPr></w:pPr>${run('Cut')}</w:p>`
  const soup = (above: string[], below: string[]) => {
    const [intro, end] = [above, below].map((all) => all.map((words) => `<w:p>${run(words)}</w:p>`).join(''))
    return `<w:document xmlns:w="w"><w:body>${intro}${step}${end}</w:body></w:document>`
  }
  const file = zip({
    'word/document.xml': soup(['Soup', 'For four.'], ['Enjoy!']),
    'word/numbering.xml': LISTS,
  })
  const add = { op: 'add_paragraph', text: '1. Call Ann\n2. Call Tom' }
  const calls = ['1. Call Ann', '2. Call Tom']
  expect(edit(file, 'docx', add).part('word/document.xml')).toBe(
    soup(['Soup', 'For four.'], ['Enjoy!', ...calls]),
  )
  expect(edit(file, 'docx', { ...add, after: 'Soup' }).part('word/document.xml')).toBe(
    soup(['Soup', ...calls, 'For four.'], ['Enjoy!']),
  )
  // What the same call has added is known like the others.
  const salt = '<w:p><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr>'
  const list = soup(['Soup'], ['Bring:']).replace('</w:body>', `${salt}${run('Salt')}</w:p></w:body>`)
  const ops = ['- Oil\nThen:', '1. Call Ann', '2. Pay'].map((text) => ({ op: 'add_paragraph', text }))
  const { ir } = edit(zip({ 'word/document.xml': list, 'word/numbering.xml': LISTS }), 'docx', ...ops)
  expect(ir.doc.sections[0].paragraphs.slice(-5)).toEqual(['Salt', 'Oil', 'Then:', '1. Call Ann', '2. Pay'])
  // Right below a bullet, steps keep their numbers and have none.
  const steps = { op: 'add_paragraph', text: '- 2 eggs\n1. Cut.\n2. Stir.' }
  const below = edit(zip({ 'word/document.xml': list, 'word/numbering.xml': LISTS }), 'docx', steps)
  expect(below.part('word/document.xml')).toContain(
    `${salt}${run('2 eggs')}</w:p>${['1. Cut.', '2. Stir.'].map((words) => `<w:p>${run(words)}</w:p>`).join('')}</w:body>`,
  )
})

test('where Word draws the marks of a list, new words bring none, and "3. May" is a day', () => {
  const listed = (list: number, words: string) =>
    `<w:p><w:pPr><w:numPr><w:numId w:val="${list}"/></w:numPr></w:pPr>${run(words)}</w:p>`
  const heading = (words: string) => `<w:p><w:pPr><w:pStyle w:val="Heading1"/></w:pPr>${run(words)}</w:p>`
  const plan = (title: string, days: string[], steps: string[]) =>
    `<w:document xmlns:w="w"><w:body>${[heading(title), ...days.map((words) => listed(1, words)), ...steps.map((words) => listed(2, words))].join('')}</w:body></w:document>`
  const file = zip({
    'word/document.xml': plan('Days', ['Start', 'Party'], ['Cut', 'Cook']),
    'word/numbering.xml': LISTS,
  })
  const { part } = edit(
    file,
    'docx',
    { op: 'replace_paragraph', find: 'Days', text: '## Plan' },
    { op: 'replace_paragraph', find: 'Start', text: '- 1. May: Start' },
    { op: 'replace_paragraph', find: 'Cut', text: '1. Peel' },
    { op: 'replace_paragraph', find: 'Cook', text: '5. May: Cook' },
    { op: 'add_paragraph', text: '3. May: Feast', after: 'Start' },
    { op: 'add_paragraph', text: '3. Eat', after: 'Cook' },
    { op: 'add_paragraph', text: '9. June: Rest', after: 'Eat' },
  )
  expect(part('word/document.xml')).toBe(
    plan(
      'Plan',
      ['1. May: Start', '3. May: Feast', 'Party'],
      ['Peel', '5. May: Cook', 'Eat', '9. June: Rest'],
    ),
  )
})

test('an empty step of a list lends its number to no other text', () => {
  const step = (words: string) =>
    `<w:p><w:pPr><w:numPr><w:numId w:val="2"/></w:numPr></w:pPr>${run(words)}</w:p>`
  const soup = (end: string) =>
    `<w:document xmlns:w="w"><w:body>${step('Cut')}${step(' ')}${step('Cook')}<w:p>${run(end)}</w:p></w:body></w:document>`
  const file = zip({ 'word/document.xml': soup('Enjoy!'), 'word/numbering.xml': LISTS })
  const { part } = edit(file, 'docx', { op: 'replace_paragraph', find: 'Enjoy!', text: '4. Eat' })
  expect(part('word/document.xml')).toBe(soup('4. Eat'))
})

test.each([
  ['Flour 3 kg', 'Milk 2 l', ['Eggs', 'Milk 2 l', 'Flour 3 kg']],
  ['3 Lemons', 'Milk 2 l', ['Eggs', 'Milk 2 l', '3 Lemons']],
  ['Call Ann', 'Pay', ['Write to the landlord by Friday.', 'Pay the bill.', 'Call Ann']],
  ['Call Ann', 'My list', ['Call Ann', 'Pay the bill']],
])('"%s" behind "%s" is one more point of a list', (text, after, points) => {
  const list = (all: string[]) =>
    `<w:document xmlns:w="w"><w:body><w:p><w:pPr><w:pStyle w:val="Heading1"/></w:pPr>${run('My list')}</w:p>${all.map((words) => `<w:p><w:pPr><w:pStyle w:val="ListBullet"/></w:pPr>${run(words)}</w:p>`).join('')}<w:p>${run('The end.')}</w:p></w:body></w:document>`
  const file = zip({ 'word/document.xml': list(points.filter((words) => words !== text)) })
  const { part } = edit(file, 'docx', { op: 'add_paragraph', text, after })
  expect(part('word/document.xml')).toBe(list(points))
})

test('a point at the end looks like the other points, also below a text', () => {
  const point = (words: string) => `<w:p><w:pPr><w:pStyle w:val="ListBullet"/></w:pPr>${run(words)}</w:p>`
  const trip = (...more: string[]) =>
    `<w:document xmlns:w="w"><w:body>${[point('Tent'), `<w:p>${run('See you.')}</w:p>`, ...more].join('')}</w:body></w:document>`
  const { part } = edit(zip({ 'word/document.xml': trip() }), 'docx', { op: 'add_paragraph', text: '- Rope' })
  expect(part('word/document.xml')).toBe(trip(point('Rope')))
  const list = `<w:document xmlns:w="w"><w:body><w:p>${run('We need:')}</w:p><w:p><w:pPr><w:ind w:left="720"/></w:pPr>${run('- Tent')}</w:p></w:body></w:document>`
  const end = edit(zip({ 'word/document.xml': list }), 'docx', {
    op: 'add_paragraph',
    text: 'See you there.',
  })
  expect(end.part('word/document.xml')).toContain(`</w:p><w:p>${run('See you there.')}</w:p>`)
  // A sentence is no point among words, also where Word draws the bullets.
  const bag = `<w:document xmlns:w="w"><w:body><w:p>${run('We need:')}</w:p>${point('Tent')}</w:body></w:document>`
  const all = edit(zip({ 'word/document.xml': bag }), 'docx', { op: 'add_paragraph', text: 'That is all.' })
  expect(all.part('word/document.xml')).toContain(`${point('Tent')}<w:p>${run('That is all.')}</w:p>`)
})

test('a title with its text is no step below short ones, and one more among steps like it', () => {
  const step = (words: string) =>
    `<w:p><w:pPr><w:numPr><w:numId w:val="2"/></w:numPr></w:pPr>${run(words).replace('|', '</w:t><w:br/><w:t xml:space="preserve">')}</w:p>`
  const soup = (...lines: string[]) =>
    `<w:document xmlns:w="w"><w:body><w:p>${run('Soup')}</w:p>${lines.join('')}</w:body></w:document>`
  const add = (text: string, after: string, ...lines: string[]) =>
    edit(zip({ 'word/document.xml': soup(...lines), 'word/numbering.xml': LISTS }), 'docx', {
      op: 'add_paragraph',
      text,
      after,
    }).part('word/document.xml')
  const [cut, cook] = [step('Cut'), step('Cook')]
  const storage = 'Storage\nKeep it cool.'
  const own = step('Storage|Keep it cool.')
  expect(add(storage, 'Cook', cut, cook)).toBe(soup(cut, cook, own.replace(/<w:pPr>.*<\/w:pPr>/, '')))
  expect(add(storage, 'Cut', cut, cook)).toBe(soup(cut, own, cook))
  const long = step('Cook|For an hour.')
  expect(add(storage, 'Cook', cut, long)).toBe(soup(cut, long, own))
})

test('a text that comes with points or a table is no point, and each point has a line of its own', () => {
  const point = (words: string) => `<w:p><w:pPr><w:pStyle w:val="ListBullet"/></w:pPr>${run(words)}</w:p>`
  const body = (words: string) => `<w:p>${run(words)}</w:p>`
  const trip = (...more: string[]) =>
    `<w:document xmlns:w="w"><w:body>${[body('We go.'), point('Tent'), ...more].join('')}</w:body></w:document>`
  for (const gap of ['\n', '\n\n']) {
    const text = ['For the car:', '- Map\n\t- Water', 'See you.\nAnn'].join(gap)
    const { part } = edit(zip({ 'word/document.xml': trip() }), 'docx', {
      op: 'add_paragraph',
      text,
      after: 'Tent',
    })
    const [intro, end, name] = ['For the car:', 'See you.', 'Ann'].map(body)
    const signed = end.replace('</w:t></w:r></w:p>', '</w:t><w:br/>') + name.replace(/^<w:p><w:r>/, '')
    const last = gap === '\n' ? [end, name] : [signed]
    expect(part('word/document.xml')).toBe(trip(intro, point('Map'), point('Water'), ...last))
  }
  const costs = {
    op: 'add_paragraph',
    text: 'Costs:\n\n| Item | Sum |\n|---|---|\n| Map | 5 |',
    after: 'Tent',
  }
  expect(edit(zip({ 'word/document.xml': trip() }), 'docx', costs).part('word/document.xml')).toContain(
    `${point('Tent')}${body('Costs:')}<w:tbl>`,
  )
})

test('several new points belong to the list in which they stand, also right below another one', () => {
  const point = (list: number, words: string) =>
    `<w:p><w:pPr><w:numPr><w:numId w:val="${list}"/></w:numPr></w:pPr>${run(words)}</w:p>`
  const trip = (...bags: string[]) =>
    `<w:document xmlns:w="w"><w:body>${['Book', 'Pack'].map((step) => point(2, step)).join('')}${bags.map((bag) => point(1, bag)).join('')}</w:body></w:document>`
  const file = zip({ 'word/document.xml': trip('Tent', 'Rope'), 'word/numbering.xml': LISTS })
  const add = { op: 'add_paragraph', text: '- Map\n- Water', after: 'Tent' }
  expect(edit(file, 'docx', add).part('word/document.xml')).toBe(trip('Tent', 'Map', 'Water', 'Rope'))
})

test('points with a mark of their own stay a list, as in the files that are written here', () => {
  const point = (words: string, mark = '-') =>
    `<w:p><w:pPr><w:pStyle w:val="List"/></w:pPr><w:r><w:t xml:space="preserve">${mark}</w:t><w:tab/><w:t xml:space="preserve">${words}</w:t></w:r></w:p>`
  const body = (words: string) => `<w:p>${run(words)}</w:p>`
  const trip = (...lines: string[]) =>
    `<w:document xmlns:w="w"><w:body>${lines.join('')}</w:body></w:document>`
  const before = trip(body('We need:'), point('Tent'), point('Bag'), point('Pack', '1.'), body('Bye.'))
  const { part } = edit(
    zip({ 'word/document.xml': before }),
    'docx',
    { op: 'add_paragraph', text: 'Rope', after: 'Tent' },
    { op: 'replace_paragraph', find: 'Bag', text: 'Pan' },
    { op: 'add_paragraph', text: 'It all fits into the car.', after: 'Pan' },
    { op: 'add_paragraph', text: '2. Drive', after: 'Pack' },
  )
  expect(part('word/document.xml')).toBe(
    trip(
      ...[body('We need:'), point('Tent'), point('Rope'), point('Pan'), body('It all fits into the car.')],
      ...[point('Pack', '1.'), point('Drive', '2.'), body('Bye.')],
    ),
  )
})

test('new points look like the text above, and not like a heading that has a number, by hand or the list 0', () => {
  const listed = (id: number) => `<w:numPr><w:ilvl w:val="0"/><w:numId w:val="${id}"/></w:numPr>`
  for (const [title, more] of [
    ['Plan', listed(0)],
    ['Plan', listed(1)],
    ['1. Plan', ''],
  ]) {
    const heading = `<w:p><w:pPr><w:pStyle w:val="Heading1"/>${more}</w:pPr>${run(title)}</w:p>`
    const plan = (isBelow: boolean, ...points: string[]) => {
      const close = '<w:pPr><w:spacing w:after="80"/></w:pPr>'
      const texts = ['We meet.', ...points].map((words) => `<w:p>${close}${run(words)}</w:p>`).join('')
      return `<w:document xmlns:w="w"><w:body>${isBelow ? texts + heading : heading + texts}</w:body></w:document>`
    }
    for (const points of [
      ['- Tent', '- Rope'],
      ['1. Pack', '2. Drive'],
    ]) {
      const op = { op: 'add_paragraph', text: points.join('\n'), after: 'We meet.' }
      for (const isBelow of [false, true]) {
        const { part } = edit(zip({ 'word/document.xml': plan(isBelow) }), 'docx', op)
        expect(part('word/document.xml')).toBe(plan(isBelow, ...points))
      }
    }
  }
})
