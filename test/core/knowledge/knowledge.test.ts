/*
 * Indexes real files in temporary folders through the libraries API and checks what can be found
 * in them, who can find it and what reaches the model. Most tests write a folder, add it as a
 * library, wait until its indexing is over, and then either ask for the ranked sources or send a
 * chat message and read the request that the model got. The first shows whether a passage matches
 * at all, the second whether it is thought worth sending along. Tests about restarts and damage
 * change files while the app is stopped, then launch it on the same data folder.
 */
import fs, { readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { basename, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { placeOf } from '../../../common/knowledge.ts'
import { createTenantApp } from '../../../core/organisation.ts'
import type { Client } from '../../client.ts'
import { configure } from '../../config.ts'
import { openWebDoor, webUser } from '../../fakes/web-door.ts'
import { freshFolder, start } from '../../start.ts'
import { callTool, nextRequest } from '../memory/asking.ts'
import { addLibrary, folderWith, lines, sources } from './shelf.ts'

const places = async (client: Client, id: string, query: string) =>
  (await sources(client, id, query)).map(placeOf)

const passage = (client: Client, id: string, file: string, more = '&start=1&end=40') =>
  client.get(`/api/libraries/${id}/passage?file=${encodeURIComponent(file)}${more}`)

test('a passage comes with the question that it fits, is cited by its lines, and opens there', async () => {
  await using bench = await start()
  const folder = await folderWith({ 'notes.md': lines(100, { 60: 'The boiler was serviced in March.' }) })
  const { id, ...library } = await addLibrary(bench, [folder])
  expect(library).toMatchObject({ fileCount: 1, chunkCount: 3, status: 'ready', error: '' })
  expect(bench.events.filter(({ type }) => type.startsWith('library.')).map(({ data }) => data)).toEqual([
    { id },
    { id, status: 'indexing' },
    { id, fileCount: 1, chunkCount: 3 },
    { id, status: 'ready' },
  ])
  // The three passages match the filler word about equally, so the list is sorted and their rank
  // is left open.
  expect((await places(bench, id, 'filler')).sort()).toEqual([
    'notes.md:1-40',
    'notes.md:36-75',
    'notes.md:71-100',
  ])

  // The words for which the passage was chosen stand far behind its first 600 characters.
  expect(await nextRequest(bench, 'When was the boiler seen to?')).toMatch(
    /- \[notes\.md:36-75\] ….{1,600}serviced in March/,
  )
  expect(await nextRequest(bench, 'What about the roof?')).not.toContain('Library sources')
  // A search takes no library ids, a list with the library's name in other capitals, or the bare
  // word all, and finds the same passage each time.
  for (const library_ids of [undefined, ['notes'], 'all'])
    expect((await callTool(bench, 'knowledge_search', { query: 'boiler', library_ids })).result).toMatch(
      /^\[notes\.md:36-75\] \(Notes\)\nFiller 36/,
    )

  // An answer that cites an attachment keeps its passages too.
  const chat = await bench.post('/api/chats')
  bench.model.reply('In March (notes.md:36-75).')
  const answer = await bench.ask(chat.id, 'Boiler?', {
    attachmentIds: [(await bench.upload('bill.txt', '90')).id],
  })
  // The attachment takes number 1 and the library passage follows it. Both must be there, although
  // the answer names the library passage alone.
  expect(answer.sources).toMatchObject([{ n: 1 }, { libraryId: id, rel: 'notes.md', startLine: 36 }])

  const file = join(folder, 'notes.md')
  expect(await passage(bench, id, file)).toMatchObject({
    startLine: 1,
    endLine: 45,
    text: lines(45).slice(0, -1),
  })
  expect(await passage(bench, id, file, '&start=71')).toMatchObject({ startLine: 66, endLine: 100 })
  await expect(passage(bench, id, import.meta.filename)).rejects.toThrow('Not found')

  // What has taken the file's place is not shown.
  await rm(file)
  await symlink(import.meta.filename, file)
  expect(await passage(bench, id, file)).toMatchObject({ endLine: 40, text: lines(40).slice(0, -1) })
})

test('a library with one short note speaks when it is asked about it, and not otherwise', async () => {
  await using bench = await start()
  const notes = {
    'dentist.md': 'Dentist: Dr. Okafor, Tuesday 3 March at 9:30, bring the insurance card.',
    'wifi.txt': 'The WiFi password of the cottage is blue-heron-77.',
    'garten.md': 'Die Rosen werden im März geschnitten, der Flieder erst nach der Blüte.',
  }
  const asked = {
    'dentist.md': ['What do my files say about the dentist?', 'When is my appointment at the dentist?'],
    'wifi.txt': ['What is the WiFi password of the cottage?', 'cottage wifi'],
    'garten.md': ['Wann schneide ich die Rosen?'],
  }
  const others = [
    'Hello',
    'What is the capital of France?',
    'Write me a poem about the night',
    'Tell me a joke',
  ]
  // Each note is alone in its library, and the library is removed before the next one is added. So
  // a rule that needs other files to compare word counts with would fail here.
  for (const [name, text] of Object.entries(notes)) {
    const { id } = await addLibrary(bench, [await folderWith({ [name]: text })])
    for (const query of asked[name as keyof typeof asked])
      expect(await nextRequest(bench, query), query).toContain(`- [${name}:1-1]`)
    for (const query of others)
      expect(await nextRequest(bench, query), query).not.toContain('Library sources')
    await bench.app.knowledge.remove(id)
  }
})

test('what is asked about the world brings no notes along that share a word with it', async () => {
  await using bench = await start()
  const notes = {
    'house.md': 'The plumber comes on 3 March. The cat gets her shot in September. Flight LH 1870 at 9:40.',
    'haus.md': 'Der Schornsteinfeger kommt am 12. April. Das Sofa wird am Freitag geliefert.',
    'medicine.md': 'Simvastatin in the evening. No grapefruit with it!',
    'work.md': 'Job: the view from the new office, and a tip from Priya.',
    'yard.md': 'A parking space costs 35 euros a month.',
  }
  await addLibrary(bench, [await folderWith(notes)])
  // Each of these shares a word with a note but asks for general knowledge. The next list uses
  // many of the same words about the asker's own affairs: toys for a cat bring nothing, toys that
  // our cat likes bring the note. A change to the rule has to satisfy both lists.
  for (const query of [
    'What are good toys for a cat?',
    'Recommend something to read on a long flight',
    'Wie reinige ich ein Sofa?',
    'How do I peel a grapefruit?',
    'Which flowers bloom in September?',
    'Wie wird das Wetter am Freitag?',
    'Give me tips for a job interview',
  ])
    expect(await nextRequest(bench, query), query).not.toContain('Library sources')
  for (const query of [
    'When does the plumber come?',
    'Do we have a plumber?',
    'Can I eat a grapefruit?',
    'Which toys does our cat like?',
    'Have I booked a flight?',
    'What happens in September?',
    'When is the flight?',
    'Wann kommt das Sofa?',
    'What does a parking space cost?',
  ])
    expect(await nextRequest(bench, query), query).toContain('Library sources')
})

test('rare and repeated words count most, in any script', async () => {
  await using bench = await start()
  const one = await addLibrary(bench, [await folderWith({ 'a.txt': 'alpha' })])
  // The exact score is pinned for one word in one file, so a change to the weighting shows here
  // even where the order of results stays the same.
  expect(await sources(bench, one.id, 'alpha')).toMatchObject([{ score: 0.288 }])

  const files = {
    'a.md': 'tea',
    'b.md': 'tea tea',
    'c.md': 'rum',
    'ru.md': 'Отчёт готов',
    'zh.md': '季度报告已完成',
    'minutes.md': `The club was founded in 1968. ${'club roses '.repeat(100)}`,
    ...Object.fromEntries([1, 2, 3].map((n) => [`${n}.md`, 'club roses '.repeat(10)])),
  }
  const { id } = await addLibrary(bench, [await folderWith(files)])
  // Names stand in the expected order of rank. For tea and rum, c.md leads because rum is in one
  // file and tea in two, and b.md beats a.md because it says tea twice. The one file with the word
  // founded leads although its roses make it long, and the three equal files follow by name. The
  // Chinese question has no spaces to split at, yet must match on the two characters it shares
  // with the note. Words that are too common to search for give an empty list, not an error.
  const found = {
    'tea rum': ['c.md', 'b.md', 'a.md'],
    'When was the club founded?': ['minutes.md', '1.md', '2.md', '3.md'],
    'Где отчёт?': ['ru.md'],
    报告在哪里: ['zh.md'],
    'the it': [],
  }
  for (const [query, names] of Object.entries(found)) {
    expect((await sources(bench, id, query)).map(({ rel }) => rel)).toEqual(names)
  }
})

test('other forms of a word are found, short notes beside long files, and small talk brings nothing along', async () => {
  await using bench = await start()
  // The long manual repeats night on every tenth line from 10 to 390. It is there to compete with
  // the one-line backup note, which says night once but is the right answer to the first question.
  const files = {
    'code.md': 'Comments explain in simple words how quickly it can fail.',
    'nas.md': 'Every night the backup goes to the cellar.',
    'tiere.md': 'Die Katzen bekommen abends Futter.',
    'zahn.md': 'Die Kasse zahlt 60 Prozent des Zahnersatzes.',
    'labor.md': 'Die Ergebnisse kommen am Dienstag.',
    'vet.md': 'The cat gets her shot in September.',
    'manual.md': lines(
      400,
      Object.fromEntries(Array.from({ length: 40 }, (_, at) => [at * 10, 'night night kind'])),
    ),
  }
  const folder = await folderWith(files)
  const { id } = await addLibrary(bench, [folder])
  // No question here has to match in the exact form of the note: backups finds backup, Katze finds
  // Katzen, and the compound Katzenfutter finds a sentence in which its two halves stand apart.
  for (const [query, name] of [
    ['Where do our backups go at night?', 'nas.md'],
    ['Was frisst unsere Katze?', 'tiere.md'],
    ['Katzenfutter', 'tiere.md'],
    ['Wer zahlt den Zahnersatz?', 'zahn.md'],
    ['Ist das Ergebnis da?', 'labor.md'],
    ['When do the cats get their shots?', 'vet.md'],
  ]) {
    // Other files may follow in the list; the right one has to be first. The second check makes
    // sure that it is also sent to the model.
    expect((await sources(bench, id, query))[0]?.rel, query).toBe(name)
    expect(await nextRequest(bench, query), query).toContain(`- [${name}:1-1]`)
  }
  // Two of these do share words with the notes: night is in two files, and nearly all of the last
  // sentence is in code.md. A match on words alone must not be enough.
  for (const smallTalk of [
    'Thanks, that helps a lot!',
    'Write me a poem about the night',
    'Hello',
    'Explain photosynthesis in simple words',
  ])
    expect(await nextRequest(bench, smallTalk), smallTalk).not.toContain('Library sources')

  await addLibrary(bench, [folder], 'The same again')
  // The folder is now in two libraries, and a search across both must still give the passage once.
  expect((await bench.app.knowledge.search('backup')).map(({ rel }) => rel)).toEqual(['nas.md'])
})

test("secrets, links, the program's own files and what is no text never enter", async () => {
  const folder = await freshFolder()
  // The data folder lies inside the indexed folder, so that a walk through the folder comes across
  // the program's own files.
  await using bench = await start({ dir: join(folder, 'data') })
  const outside = await folderWith({ 'far.md': 'marker', 'secrets.yml': 'marker' })
  const kept = ['.github/ci.yml', 'docs/plan.md']
  // Every file holds the same word, so one that slips in shows up in the search below. Many have
  // an ending that would be read, such as .json or .txt, and are refused for their name or folder
  // alone.
  const refused = [
    ...[
      '.env',
      '.env.json',
      'prod.env',
      'Secrets.JSON',
      'credentials/aws.ini',
      'api-token.txt',
      'tokens/mail.txt',
      'id_rsa.txt',
    ],
    ...['package-lock.json', 'node_modules/a/index.js', '.git/config.ini', 'Makefile', 'data/own.md'],
  ]
  await folderWith(Object.fromEntries([...kept, ...refused].map((name) => [name, 'marker'])), folder)
  // The first file has a text ending but a null character inside. The second is plain text of
  // 1,500,006 bytes, too large to be taken.
  await folderWith({ 'nul.txt': 'marker\0', 'huge.log': `marker${' '.repeat(1_500_000)}` }, folder)
  await symlink(outside, join(folder, 'linked'))
  await symlink(join(outside, 'far.md'), join(folder, 'far.md'))
  // The link has a harmless name and its target a secret one, so a check of the link's own name is
  // not enough.
  await symlink(join(outside, 'secrets.yml'), join(folder, 'harmless.md'))

  // Paths may come in quotes or as file URLs. The last two name a refused file directly, which
  // must not get it in any more than a walk through the folder does.
  const given = [`"${folder}"`, `file://${join(folder, 'harmless.md')}`, join(bench.dir, 'session.json')]
  const { id, fileCount } = await addLibrary(bench, given)
  expect(await places(bench, id, 'marker')).toEqual(kept.map((name) => `${name}:1-1`))
  expect(fileCount).toBe(kept.length)

  expect(await addLibrary(bench, [bench.dir])).toMatchObject({ fileCount: 0 })
  // A link met during a walk is passed over, but one that is given as the library's own path is
  // followed. The rules for names still hold behind it: secrets.yml stays out.
  const followed = await addLibrary(bench, [join(folder, 'linked')])
  expect(await places(bench, followed.id, 'marker')).toEqual(['far.md:1-1'])
})

test('changed, new and deleted files are noticed, also after a restart and with a damaged index', async () => {
  // This comes before the start, so that the app begins with the short interval between checks and
  // the polls below need not wait long.
  configure({ libraryCheck: 20 })
  await using bench = await start()
  const folder = await folderWith({ 'deep/a.md': 'apples', 'deep/b.md': 'pears' })
  const { id } = await addLibrary(bench, [folder])
  // The query names every fruit in the test, so the list shows which files with a fruit the index
  // knows at that moment. It is polled because the app notices changes in its own time.
  const found = () => expect.poll(() => places(bench, id, 'apples pears plums figs'))

  // The file stays, but no searched word is left in it. It drops out only if its old passages are
  // replaced, not added to.
  await folderWith({ 'deep/a.md': 'nothing to eat' }, folder)
  await found().toEqual(['deep/b.md:1-1'])
  await folderWith({ 'c.md': 'plums' }, folder)
  await found().toEqual(['c.md:1-1', 'deep/b.md:1-1'])
  await folderWith({ 'deep/new/d.md': 'figs' }, folder)
  await found().toEqual(['c.md:1-1', 'deep/b.md:1-1', 'deep/new/d.md:1-1'])
  await rm(join(folder, 'deep/new/d.md'))

  await bench.quit()
  // One file goes and one comes while the app is stopped, so no running watch can see it. The
  // launch has to compare the index with the disk.
  await rm(join(folder, 'deep/b.md'))
  await folderWith({ 'deep/e.md': 'figs' }, folder)
  await bench.launch()
  await found().toEqual(['c.md:1-1', 'deep/e.md:1-1'])

  await bench.quit()
  // The index breaks off in the middle of an entry and cannot be parsed. The app is stopped first,
  // so that the next launch reads this file and has to build the index again from the folder.
  await writeFile(join(bench.dir, 'libraries', `${id}.json`), '{"version":1,"entries":[\n{"path"')
  await bench.launch()
  await found().toEqual(['c.md:1-1', 'deep/e.md:1-1'])
})

test('a folder of pictures is left alone until a text joins them', async () => {
  await using bench = await start()
  const folder = await folderWith({ 'a.png': '' })
  const { id, lastIndexedAt } = await addLibrary(bench, [folder])
  await bench.app.knowledge.checkForChanges()
  // An unchanged time shows that the check did not index again. No files in the index must not be
  // taken for a sign that something is new, or such a folder would be indexed at each check.
  expect(bench.app.knowledge.get(id)).toMatchObject({ lastIndexedAt, fileCount: 0 })
  await folderWith({ 'b.md': 'apples' }, folder)
  await bench.app.knowledge.checkForChanges()
  expect(await places(bench, id, 'apples')).toEqual(['b.md:1-1'])
})

test('texts of older Windows programs are read with all their letters', async () => {
  await using bench = await start()
  const folder = await freshFolder()
  const text = 'Der Schlüssel für die Garage hängt im Flur'
  // In latin1 the ü is a single byte that is not valid UTF-8, so the reader has to fall back to
  // another encoding. The second file is UTF-16 with a byte order mark, which must not stay in the
  // text.
  await writeFile(join(folder, 'ansi.txt'), Buffer.from(text, 'latin1'))
  await writeFile(join(folder, 'unicode.txt'), Buffer.from(`\uFEFF${text}`, 'utf16le'))
  const { id } = await addLibrary(bench, [folder])
  const found = async () => (await sources(bench, id, 'Schlüssel')).map((source) => source.text)
  expect(await found()).toEqual([text, text])

  // So it stands in an index from before these letters were read.
  await bench.quit()
  const index = join(bench.dir, 'libraries', `${id}.json`)
  // The files on disk have not changed, so their times and sizes give no reason to read them
  // again. The replacement characters in the index have to be the reason.
  await writeFile(index, (await readFile(index, 'utf8')).replaceAll(/[üä]/g, '\uFFFD'))
  await bench.launch()
  await expect.poll(found).toEqual([text, text])
})

test('saved mails are read as their readers saw them', async () => {
  await using bench = await start()
  // The sender is encoded in another character set than the subject, and the subject runs over a
  // folded line in two encoded words that must be joined.
  const head = [
    'From: =?iso-8859-1?Q?J=FCrgen_M=FCller?= <jm@example.org>',
    'Subject: =?utf-8?B?RmzDvGdlIG5hY2g=?=',
    ' =?utf-8?B?IE1hbGFnYQ==?=',
    'MIME-Version: 1.0',
  ]
  const base64 = (text: string) => Buffer.from(text).toString('base64')
  // Each mail has its own trap. In the plain one, =FC is one latin1 letter and the = at the end of
  // a line joins B and 12. In the nested one, the HTML repeats the plain text and must be left
  // out. In the page, styles and the comment for one mail program go, but the text between the
  // other two comments stays. The forwarded mail is an attachment and is read as well.
  const mails = {
    'plain.eml': [
      ...head,
      'Content-Type: text/plain; charset=iso-8859-1',
      'Content-Transfer-Encoding: quoted-printable',
      '',
      'Der Fl=FCg geht um 9:40 von Gate B=',
      '12.',
    ],
    'parts.eml': [
      ...head,
      'Content-Type: multipart/mixed; boundary="=_a"',
      '',
      '--=_a',
      'Content-Type: multipart/alternative; boundary=b',
      '',
      '--b',
      'Content-Type: text/plain; charset=UTF-8',
      'Content-Transfer-Encoding: base64',
      '',
      base64('Das Gepäck: zwei Koffer.'),
      '--b',
      'Content-Type: text/html; charset=UTF-8',
      '',
      '<p>Twice?</p>',
      '--b--',
      '--=_a',
      'Content-Type: application/pdf; name=ticket.pdf',
      'Content-Transfer-Encoding: base64',
      '',
      base64('%PDF'),
      '--=_a--',
    ],
    'page.eml': [
      ...head,
      'Content-Type: text/html; charset=utf-8',
      '',
      '<html><head><style>p{}</style></head><body><!--[if mso]>Alt<![endif]-->',
      '<!--[if !mso]><!--><p>Sitz <b>14C</b></p><!--<![endif]-->',
      // Somebody may want to hold up whoever reads it.
      `<a ${'href="x" '.repeat(1e5)}></body></html>`,
    ],
    'odd.eml': ['Only a line'],
    'forwarded.eml': [
      ...head,
      'Content-Type: multipart/mixed; boundary=b',
      '',
      '--b',
      '',
      'See below.',
      '--b',
      'Content-Type: message/rfc822',
      'Content-Disposition: attachment; filename=Hall.eml',
      '',
      'From: Ben <ben@example.org>',
      'Content-Type: text/html',
      '',
      '<p>The ballroom is <b>free</b>.</p>',
      '--b--',
    ],
    'invitation.eml': [
      ...head,
      'Content-Type: multipart/alternative; boundary=b',
      '',
      '--b',
      'Content-Type: text/plain',
      '',
      'Bring your passport.',
      '--b',
      'Content-Type: text/x-amp-html',
      '',
      `<style>${'p{}'.repeat(99)}</style><p>Bring your passport.</p>`,
      '--b',
      'Content-Type: text/calendar',
      '',
      `BEGIN:VEVENT\r\nDTSTART:20270105T120000\r\nLOCATION:${'Harbour '.repeat(20)}`,
      '--b--',
    ],
  }
  const files = Object.entries(mails).map(([name, lines]) => [name, lines.join('\r\n')])
  const { id, fileCount } = await addLibrary(bench, [await folderWith(Object.fromEntries(files))])
  // The file without any mail headers counts too: odd input is taken as it is and does not stop
  // the others.
  expect(fileCount).toBe(6)
  const read = async (word: string) => (await sources(bench, id, word))[0].text
  const told = 'From: Jürgen Müller <jm@example.org>\nSubject: Flüge nach Malaga\n'
  expect(await read('Gate')).toBe(`${told}\nDer Flüg geht um 9:40 von Gate B12.`)
  expect(await read('Gepäck')).toBe(`${told}Attachments: ticket.pdf\n\nDas Gepäck: zwei Koffer.`)
  expect(await read('14C')).toBe(`${told}\nSitz 14C`)
  expect(await read('ballroom')).toBe(
    `${told}Attachments: Hall.eml\n\nSee below.\n\nFrom: Ben <ben@example.org>\n\nThe ballroom is free.`,
  )
  // The text stands once, so the AMP version is left out, while the calendar part is kept and its
  // line breaks become plain ones.
  expect(await read('passport')).toMatch(/\n\nBring your passport\.\n+BEGIN:VEVENT\nDTSTART:20270105T/)
})

test('a changed file that another program holds is found as it was, until it can be read', async () => {
  await using bench = await start()
  const folder = await folderWith({ 'log.md': 'harbour' })
  const { id } = await addLibrary(bench, [folder])
  await folderWith({ 'log.md': 'lighthouse' }, folder)
  const opening = vi.spyOn(fs, 'open').mockRejectedValue(new Error('EBUSY'))
  // A spy changes the default export of the module alone. This call carries it over to the named
  // exports, so that code which imported open by name gets the failing one. It is needed again
  // after the restore, or those imports would go on failing.
  syncBuiltinESMExports()
  await bench.app.knowledge.checkForChanges()
  opening.mockRestore()
  syncBuiltinESMExports()
  expect(bench.app.knowledge.get(id)?.error).toBe('1 file(s) could not be read')
  expect(await places(bench, id, 'harbour')).toEqual(['log.md:1-1'])
  // The file has not changed since the failed check. It is read now only if that failure was not
  // recorded as having seen the new version.
  await bench.app.knowledge.checkForChanges()
  expect(await places(bench, id, 'lighthouse')).toEqual(['log.md:1-1'])
})

test('a chat draws on its chosen libraries, and never on one that is off or removed', async () => {
  await using bench = await start()
  const home = await addLibrary(bench, [await folderWith({ 'home.md': 'rent' })])
  const work = await addLibrary(bench, [await folderWith({ 'work.md': 'rent' })])
  const chat = await bench.post('/api/chats')
  // Gives the names of the cited files, or null when the request cites none, since that is what a
  // match without a hit returns.
  const cited = async () => (await nextRequest(bench, 'The rent?', chat.id)).match(/\w+(?=\.md:1-1)/g)

  await bench.restart()
  expect(await cited()).toEqual(['home', 'work'])
  await bench.patch(`/api/chats/${chat.id}`, { libraryIds: [work.id] })
  expect(await cited()).toEqual(['work'])
  await bench.post(`/api/libraries/${work.id}/toggle`, { enabled: false })
  // The chat still has its choice, so a library that is switched off leaves it with nothing and
  // not with the others. Once that library is removed, the choice is gone and the chat draws on
  // all again.
  expect(await cited()).toBeNull()
  expect(await bench.post(`/api/libraries/${work.id}/remove`)).toEqual({ ok: true })
  expect(await cited()).toEqual(['home'])

  // A library is removed while it is being indexed.
  const indexing = bench.app.knowledge.reindex(home.id)
  await bench.app.knowledge.remove(home.id)
  expect(await indexing).toBeNull()
  await bench.restart()
  expect(await bench.get('/api/libraries')).toEqual({ libraries: [] })
  expect(await readdir(join(bench.dir, 'libraries'))).toEqual([])
})

test('all libraries together stay below their limit, and say what was left out', async () => {
  await using bench = await start()
  const first = await addLibrary(bench, [await folderWith({ 'a.md': 'first' })])
  // This leaves room for 10 bytes. The first file takes 7, and the second would need 8 where 3 are
  // left, so one file is indexed and one is reported. The library is ready all the same.
  bench.app.knowledge.get(first.id)!.bytes = 50e6 - 10
  const second = await addLibrary(bench, [await folderWith({ 'a.md': 'fits in', 'b.md': 'does not' })])
  expect(second).toMatchObject({
    fileCount: 1,
    status: 'ready',
    error: expect.stringMatching(/^1 file.*50 MB/),
  })
})

test('the list of libraries brings no text of their files along, also from an older version', async () => {
  // This entry keeps its passages inside the list itself. They must not be passed through to
  // whoever asks for the list.
  const older = {
    id: 'lib_old',
    name: 'Old',
    paths: ['/notes'],
    files: [{}],
    chunks: [{ text: 'secret plan' }],
  }
  const dir = await folderWith({ 'libraries.json': JSON.stringify({ libraries: [older] }) })
  await using bench = await start({ dir })
  const { libraries } = await bench.get('/api/libraries')
  expect(libraries).toMatchObject([{ id: 'lib_old', name: 'Old', fileCount: 0 }])
  expect(JSON.stringify(libraries)).not.toContain('secret plan')
})

test('bad input gets a sentence, and a damaged list is set aside', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await using bench = await start({ dir: await folderWith({ 'libraries.json': '{"libraries": [' }) })
  expect((await readdir(bench.dir)).join()).toContain('libraries.json.broken-')
  // Each row holds the end of the path, the body and the sentence expected. In the third, one good
  // path does not make up for a missing one.
  const refusals: [string, unknown, string][] = [
    ['', { name: ' ', paths: ['/x'] }, 'Give the library a name.'],
    ['', { name: 'A', paths: ' \n' }, 'Add at least one folder or file path.'],
    ['', { name: 'A', paths: ['/', '/no/where'] }, 'There is nothing at /no/where. Check the path.'],
    ['/lib_none/reindex', {}, 'Not found'],
    ['/lib_none/toggle', {}, 'Not found'],
  ]
  for (const [path, body, sentence] of refusals) {
    await expect(bench.post(`/api/libraries${path}`, body)).rejects.toThrow(sentence)
  }
})

test('a member gets the text of their own uploads, and nothing of anybody else', async () => {
  await using bench = await start()
  const acme = createTenantApp(bench.app, { id: 'acme' })
  await using ann = await openWebDoor(acme, webUser('ann@acme.example'))
  await using bob = await openWebDoor(acme, webUser('bob@acme.example'))
  const stored = acme.store.filePath((await ann.upload('plan.txt', 'The safe opens with 1234.')).id)
  const secret = acme.store.filePath((await ann.upload('prod.env', 'safe=5678')).id)

  // Of the three paths, one stays. The second upload is dropped for its secret name and the folder
  // because it is no upload of the member, both without an error.
  const { id, paths } = await addLibrary(ann, [stored, secret, await folderWith({ 'host.md': 'safe' })])
  expect(paths).toEqual([stored])
  const asking = (client: Client) => ({ model: bench.model, post: client.post, ask: client.ask.bind(client) })
  expect(await nextRequest(asking(ann), 'The safe?')).toContain('[plan.txt:1-1] The safe opens with 1234.')
  expect(await nextRequest(asking(bob), 'The safe?')).not.toContain('1234')
  // A search that names no member finds nothing in a member's library, even inside the same
  // organisation.
  expect(await acme.knowledge.search('safe')).toEqual([])
  const { sources } = await ann.get(`/api/libraries/${id}/sources?q=safe`)
  const opened = await passage(ann, id, sources[0].file)
  // The member sees a bare file name and not where the server keeps it, and that name is enough to
  // open the passage.
  expect([sources[0].file, opened.file]).toEqual(Array(2).fill(`${basename(stored)}.txt`))

  // The path is dropped like the others above, which leaves none. So the answer is the one for an
  // empty list and does not tell that the file exists.
  await expect(addLibrary(bob, [`${stored}.txt`])).rejects.toThrow('Add at least one folder or file path.')
  await expect(passage(bob, id, `${stored}.txt`)).rejects.toThrow('Not found')
  await expect(bob.post(`/api/libraries/${id}/remove`)).rejects.toThrow('Not found')
  expect(await bob.get('/api/libraries')).toEqual({ libraries: [] })
  expect(JSON.stringify(bob.events)).not.toContain(id)
  await acme.shutdown()
})
