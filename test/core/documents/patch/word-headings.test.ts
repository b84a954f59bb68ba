import { expect, test } from 'vitest'
import { zip } from '../../../fakes/office-files.ts'
import { BOLD, cell, edit, LISTS, run } from './edited-files.ts'

test('an empty document takes a heading with its text', () => {
  const empty = (...paragraphs: string[]) =>
    `<w:document xmlns:w="w"><w:body>${paragraphs.join('')}<w:p/></w:body></w:document>`
  const { part } = edit(zip({ 'word/document.xml': empty() }), 'docx', {
    op: 'add_paragraph',
    text: '## Plan\nWe meet at 8.',
  })
  const heading = `<w:p><w:pPr><w:outlineLvl w:val="0"/></w:pPr>${run('Plan', BOLD)}</w:p>`
  expect(part('word/document.xml')).toBe(empty(heading, `<w:p>${run('We meet at 8.')}</w:p>`))
})

test('the text of a new chapter is no point of the list above it, and no heading', () => {
  const heading = (words: string) => `<w:p><w:pPr><w:pStyle w:val="Heading1"/></w:pPr>${run(words)}</w:p>`
  const step = `<w:p><w:pPr><w:pStyle w:val="ListNumber"/></w:pPr>${run('Fry.')}</w:p>`
  const recipe = (...more: string[]) =>
    `<w:document xmlns:w="w"><w:body>${[heading('Steps'), step, ...more].join('')}</w:body></w:document>`
  const add = (text: string) => ({ op: 'add_paragraph', text })
  const text = 'Use old pans.'
  for (const ops of [[add(`## Tips\n${text}`)], [add(`**Tips**\n${text}`)], [add('## Tips'), add(text)]]) {
    const { part } = edit(zip({ 'word/document.xml': recipe() }), 'docx', ...ops)
    expect(part('word/document.xml')).toBe(recipe(heading('Tips'), `<w:p>${run(text)}</w:p>`))
  }
  const question = edit(zip({ 'word/document.xml': recipe() }), 'docx', add(`**How long?**\n${text}`))
  expect(question.part('word/document.xml')).toContain(heading('How long?'))
})

test('an older job stands behind the text of the one above it, and looks like it', () => {
  const job = (name: string, work: string) => `<w:p>${run(name, BOLD)}</w:p><w:p>${run(work)}</w:p>`
  const cv = (...jobs: string[]) =>
    `<w:document xmlns:w="w"><w:body>${jobs.join('')}<w:p>${run('Languages', BOLD)}</w:p></w:body></w:document>`
  const baker = job('2018 – 2022: Baker', 'Made bread.')
  for (const after of ['2018 – 2022', 'Made bread.']) {
    const older = { op: 'add_paragraph', text: '2016 – 2017: Waiter\nServed tea.', after }
    const { part } = edit(zip({ 'word/document.xml': cv(baker) }), 'docx', older)
    expect(part('word/document.xml')).toBe(cv(baker, job('2016 – 2017: Waiter', 'Served tea.')))
  }
})

test('a new clause looks like a clause, and a new line of a table is one', () => {
  const heading = (words: string) => `<w:p><w:pPr><w:pStyle w:val="Heading1"/></w:pPr>${run(words)}</w:p>`
  const body = (words: string) => `<w:p>${run(words)}</w:p>`
  const line = (...cells: string[]) => `<w:tr>${cells.map(cell).join('')}</w:tr>`
  const lease = (clause = '', entry = '') =>
    `<w:document xmlns:w="w"><w:body>${heading('4. Noise')}${body('Quiet from 22:00.')}${clause}${heading('5. Keys')}` +
    `<w:tbl><w:tr><w:trPr><w:tblHeader/></w:trPr>${cell('Key')}${cell('Number')}</w:tr>${entry}${line('Door', '2')}</w:tbl>${body('Signed: ____')}</w:body></w:document>`
  const { part, diff } = edit(
    zip({ 'word/document.xml': lease() }),
    'docx',
    { op: 'add_paragraph', text: '5. Smoke', after: 'Quiet from' },
    { op: 'add_paragraph', text: '5 metres from each door.', after: '5. Smoke' },
    { op: 'add_paragraph', text: '## Pets', after: '5 metres' },
    { op: 'add_paragraph', text: '| Cellar | 1 |', after: 'Key Number' },
  )
  expect(part('word/document.xml')).toBe(
    lease(heading('5. Smoke') + body('5 metres from each door.') + heading('Pets'), line('Cellar', '1')),
  )
  expect(diff).toContain('paragraph added between "5 metres from each door." and "5. Keys"')
})

test('a heading is known by its level in the outline, in whichever language Word was', () => {
  const styled = (style: string, words: string) =>
    `<w:p><w:pPr><w:pStyle w:val="${style}"/></w:pPr>${run(words)}</w:p>`
  const rules = (...more: string[]) =>
    `<w:document xmlns:w="w"><w:body>${[styled('Tytu', 'Zasady'), styled('Nagwek1', 'Kuchnia'), `<w:p>${run('Czysto.')}</w:p>`, ...more].join('')}</w:body></w:document>`
  const style = (id: string, name: string, more: string) =>
    `<w:style w:type="paragraph" w:styleId="${id}"><w:name w:val="${name}"/>${more}</w:style>`
  const file = zip({
    'word/document.xml': rules(),
    'word/styles.xml': `<w:styles xmlns:w="w">${[
      style('Tytu', 'Title', ''),
      style('Nagwek', 'heading', '<w:pPr><w:outlineLvl w:val="0"/></w:pPr>'),
      style('Nagwek1', 'heading 1', '<w:basedOn w:val="Nagwek"/>'),
    ].join('')}</w:styles>`,
  })
  const { part } = edit(file, 'docx', { op: 'add_paragraph', text: '## Ogród\nZielony.', after: 'Kuchnia' })
  expect(part('word/document.xml')).toBe(rules(styled('Nagwek1', 'Ogród'), `<w:p>${run('Zielony.')}</w:p>`))
  const first = edit(file, 'docx', { op: 'add_paragraph', text: 'Witamy w domu.', after: 'Zasady' })
  expect(first.part('word/document.xml')).toContain(`<w:p>${run('Witamy w domu.')}</w:p>`)
})

test('a new chapter stands behind all parts of the one before it, and does not look like them', () => {
  const heading = (level: number, words: string) =>
    `<w:p><w:pPr><w:pStyle w:val="Heading${level}"/></w:pPr>${run(words)}</w:p>`
  const text = (words: string) => `<w:p>${run(words)}</w:p>`
  const [life, food] = ['Life', 'Food'].map((name, i) => [
    ...[heading(1, `${i + 1} ${name}`), text(name)],
    ...[heading(2, `${i + 1}.1 ${name} in winter`), text(`${name} in the cold`)],
  ])
  const bees = (...parts: string[][]) =>
    `<w:document xmlns:w="w"><w:body>${parts.flat().join('')}</w:body></w:document>`
  const add = (...ops: object[]) =>
    edit(
      zip({ 'word/document.xml': bees(life, food) }),
      'docx',
      ...ops.map((op) => ({ op: 'add_paragraph', ...op })),
    ).part('word/document.xml')
  const chapter = (name: string) => [heading(1, name), text('Smith.')]
  for (const name of ['3 Sources', 'Sources'])
    expect(add({ text: `## ${name}\nSmith.` })).toBe(bees(life, food, chapter(name)))
  expect(add({ text: '3 Sources' }, { text: 'Smith.' })).toBe(bees(life, food, chapter('3 Sources')))
  const books = { text: '3.1 Books\nTwo.', after: 'Smith.' }
  expect(add({ text: '3 Sources' }, { text: 'Smith.' }, books)).toBe(
    bees(life, food, chapter('3 Sources'), [heading(2, '3.1 Books'), text('Two.')]),
  )
  expect(add({ text: '## Sources\nSmith.', after: '1 Life' })).toBe(bees(life, chapter('Sources'), food))
  const [title, intro, ...winter] = life
  const summer = bees([title, intro], [heading(2, 'Summer'), text('Hot.')], winter, food)
  for (const op of [
    { text: '### Summer\nHot.', after: '1 Life' },
    // Models know but one mark of a heading. Right above a part of a chapter it is that of another.
    { text: '## Summer\nHot.', after: 'Life' },
  ])
    expect(add(op)).toBe(summer)
})

test('the first heading of a letter is one, and no second title', () => {
  const paragraph = (words: string, settings: string) => `<w:p>${settings}${run(words)}</w:p>`
  const styled = (id: string) => `<w:pPr><w:pStyle w:val="${id}"/></w:pPr>`
  const letter = (...more: string[]) =>
    `<w:document xmlns:w="w"><w:body>${[paragraph('Trip', styled('Name')), paragraph('We go.', ''), ...more].join('')}</w:body></w:document>`
  const title = '<w:style w:styleId="Name"><w:name w:val="Title"/></w:style>'
  const chapter = '<w:style w:styleId="Kop1"><w:pPr><w:outlineLvl w:val="0"/></w:pPr></w:style>'
  for (const [styles, heading] of [
    [title + chapter, paragraph('Food', styled('Kop1'))],
    [title, `<w:p><w:pPr><w:outlineLvl w:val="0"/></w:pPr>${run('Food', BOLD)}</w:p>`],
  ]) {
    const file = zip({ 'word/document.xml': letter(), 'word/styles.xml': `<w:styles>${styles}</w:styles>` })
    const add = (text: string) => ({ op: 'add_paragraph', text })
    const { part } = edit(file, 'docx', add('## Food'), add('We cook.'))
    expect(part('word/document.xml')).toBe(letter(heading, paragraph('We cook.', '')))
  }
  const tent = '<w:p><w:pPr><w:pStyle w:val="ListBullet"/></w:pPr><w:r><w:t>Tent</w:t></w:r></w:p>'
  const list = zip({ 'word/document.xml': `<w:document xmlns:w="w"><w:body>${tent}</w:body></w:document>` })
  const { part } = edit(list, 'docx', { op: 'add_paragraph', text: '## Food' })
  expect(part('word/document.xml')).toContain(run('Food', BOLD))
})

test('a new heading keeps the distance of the others', () => {
  const heading = (words: string) => `<w:p>${run(words, BOLD)}</w:p>`
  const lease = (...clause: string[]) =>
    `<w:document xmlns:w="w"><w:body>${[heading('Art. 1 Rent'), `<w:p>${run('500')}</w:p>`, ...clause, '<w:p/>', heading('Art. 2 Keys')].join('')}</w:body></w:document>`
  const file = zip({ 'word/document.xml': lease() })
  for (const place of [{ after: '500' }, { before: 'Art. 2' }]) {
    const { part } = edit(
      file,
      'docx',
      { op: 'add_paragraph', text: 'Art. 1a Pets', ...place },
      { op: 'add_paragraph', text: 'None.', after: 'Art. 1a' },
    )
    expect(part('word/document.xml')).toBe(
      lease('<w:p/>', heading('Art. 1a Pets'), `<w:p>${run('None.')}</w:p>`),
    )
  }
})

test('a heading with a number by hand, changed to "## 2. Keys", has no signs in Word', () => {
  const lease = (words: string) =>
    `<w:document xmlns:w="w"><w:body><w:p><w:pPr><w:pStyle w:val="Heading1"/></w:pPr>${run(words)}</w:p></w:body></w:document>`
  const op = { op: 'replace_paragraph', index: 0, text: '## 2. Keys' }
  expect(edit(zip({ 'word/document.xml': lease('2. Key') }), 'docx', op).part('word/document.xml')).toBe(
    lease('2. Keys'),
  )
})

test('what is given at once as a heading and its text, or as several points, stands in paragraphs', () => {
  const heading = (words: string) => `<w:p><w:pPr><w:pStyle w:val="Heading1"/></w:pPr>${run(words)}</w:p>`
  const point = (words: string) =>
    `<w:p><w:pPr><w:numPr><w:numId w:val="2"/></w:numPr></w:pPr>${run(words)}</w:p>`
  const body = (words: string) => `<w:p>${run(words)}</w:p>`
  const lease = (points: string[], clause: string[]) =>
    `<w:document xmlns:w="w"><w:body>${[heading('Keys'), point('Door'), ...points, body('Two each.'), ...clause, heading('Signed')].join('')}</w:body></w:document>`
  const { part } = edit(
    zip({ 'word/document.xml': lease([], []), 'word/numbering.xml': LISTS }),
    'docx',
    { op: 'add_paragraph', text: '## Pets\nNone.', after: 'Two each.' },
    // Whoever reads the document sees the numbers of its points.
    { op: 'add_paragraph', text: '- Cellar\n3. Attic', after: '[no. 1.] Door' },
    { op: 'add_paragraph', text: '**Noise**\nNot at night.', after: 'Pets' },
    { op: 'add_paragraph', text: '- Gate', before: 'Two each.' },
  )
  expect(part('word/document.xml')).toBe(
    lease(['Cellar', 'Attic', 'Gate'].map(point), [
      heading('Pets'),
      body('None.'),
      heading('Noise'),
      body('Not at night.'),
    ]),
  )
})

test('where Word counts the clauses, a new one takes its place among them and no second number', () => {
  const clause = (words: string) => `<w:p><w:pPr><w:pStyle w:val="Heading2"/></w:pPr>${run(words)}</w:p>`
  const body = (words: string) => `<w:p>${run(words)}</w:p>`
  const lease = (...more: string[]) =>
    `<w:document xmlns:w="w"><w:body>${[clause('Rent'), body('It is 900.'), clause('Pets'), body('None.'), ...more, clause('Annex').replace('2', '1')].join('')}</w:body></w:document>`
  const file = zip({
    'word/document.xml': lease(),
    'word/styles.xml':
      '<w:styles xmlns:w="w"><w:style w:styleId="Heading2"><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr></w:style></w:styles>',
    'word/numbering.xml':
      '<w:numbering xmlns:w="w"><w:abstractNum w:abstractNumId="5"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="§ %1"/></w:lvl></w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="5"/></w:num></w:numbering>',
  })
  const place = { after: 'None.' }
  for (const op of [
    { text: '§ 3 Keys\nTwo.', ...place },
    { text: '## § 3 Keys\nTwo.', ...place },
  ])
    expect(edit(file, 'docx', { op: 'add_paragraph', ...op }).part('word/document.xml')).toBe(
      lease(clause('Keys'), body('Two.')),
    )
  const { part } = edit(file, 'docx', { op: 'add_paragraph', text: '§ 3 Keys\n30 days are given.' })
  expect(part('word/document.xml')).toBe(lease(clause('Keys'), body('30 days are given.')))
  const day = { op: 'add_paragraph', text: '## § 1 of the house rules', ...place }
  expect(edit(file, 'docx', day).part('word/document.xml')).toBe(lease(clause('§ 1 of the house rules')))
})

test('a new chapter is counted by Word alone, also where its parts have numbers', () => {
  const heading = (level: number, words: string) =>
    `<w:p><w:pPr><w:pStyle w:val="Heading${level}"/></w:pPr>${run(words)}</w:p>`
  const bees = (...more: string[]) =>
    `<w:document xmlns:w="w"><w:body>${[heading(1, 'Life'), heading(1, 'Food'), heading(2, 'Honey'), `<w:p>${run('Sweet.')}</w:p>`, ...more].join('')}</w:body></w:document>`
  const levels = ['%1', '%1.%2'].map(
    (sign, i) =>
      `<w:lvl w:ilvl="${i}"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:pStyle w:val="Heading${i + 1}"/><w:lvlText w:val="${sign}"/></w:lvl>`,
  )
  const styles = [0, 1].map(
    (i) =>
      `<w:style w:styleId="Heading${i + 1}"><w:pPr><w:numPr><w:ilvl w:val="${i}"/><w:numId w:val="1"/></w:numPr><w:outlineLvl w:val="${i}"/></w:pPr></w:style>`,
  )
  const file = zip({
    'word/document.xml': bees(),
    'word/styles.xml': `<w:styles xmlns:w="w">${styles.join('')}</w:styles>`,
    'word/numbering.xml': `<w:numbering xmlns:w="w"><w:abstractNum w:abstractNumId="5">${levels.join('')}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="5"/></w:num></w:numbering>`,
  })
  for (const text of ['3 Sources', '## 3 Sources', '[no. 3] Sources', '## Sources'])
    expect(edit(file, 'docx', { op: 'add_paragraph', text }).part('word/document.xml')).toBe(
      bees(heading(1, 'Sources')),
    )
})
