/** Changes in Word and Excel files of the person's, and new documents: what stands in the file afterwards? */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { row as cells, workbookFile } from '../../../test/fakes/workbooks.ts'
import { officeLines } from '../office-lines.ts'
import type { Person } from '../program.ts'

type Row = (string | number)[]
/** A file (its name in `files/`, or the rows of a workbook) and the changes; or what a new document holds. */
type Edit = [file: string | Row[], ...ops: object[]]
type Use = Edit | { kind: string; title: string; spec: object }

const change = (find: string, text: string) => ({ op: 'replace_paragraph', find, text })
const add = (text: string, after?: string) => ({ op: 'add_paragraph', text, after })
const row = (...row: Row) => ({ op: 'add_row', row })
const cell = (cell: string, value: string | number) => ({
  op: 'set_cell',
  cell,
  [String(value).startsWith('=') ? 'formula' : 'value']: value,
})
const day = (value: number) => `${value}#1`
const euro = (value: number) => `${value}#5`
const make = (kind: string, title: string, spec: object) => ({ kind, title, spec })
const text = (title: string, ...sections: { heading?: string; paragraphs: string[] }[]) =>
  make('docx', title, { doc: { sections } })
const sheet = (...rows: Row[]) => make('xlsx', 'Sheet', { sheets: [{ name: 'S', rows }] })

// biome-ignore format: each use is a line
export const uses: Record<string, Use> = {
  'letter: another date': ['letter.docx', change('30 June 2026', '31 July 2026')],
  'letter: only day and month': ['letter.docx', change('30 June', '31 July')],
  'letter: another sentence': ['letter.docx', change('Please confirm the end date in writing.', 'Please send me a confirmation by post.')],
  'letter: a sentence out': ['letter.docx', change('Please confirm the end date in writing.', '')],
  'letter: a new paragraph': ['letter.docx', add('I also ask you to delete my data.', 'Please confirm the end date')],
  'letter: two new paragraphs': ['letter.docx', add('First new one.\n\nSecond new one.', 'Please confirm')],
  'letter: PS below the name': ['letter.docx', add('PS: My new address is Rosenweg 1.', 'Anna Berg')],
  'letter: PS at the end': ['letter.docx', add('PS: My new address is Rosenweg 1.')],
  'letter: street': ['letter.docx', change('Lindenweg 4', 'Rosenweg 1')],
  'letter: country below the town': ['letter.docx', add('Germany', '50667 Köln')],
  'minutes: one more decision': ['minutes.docx', add('Buy two benches', 'Raise the fee to 40 €')],
  'minutes: two more decisions': ['minutes.docx', add('- Buy two benches\n- Sell the old ones', 'Raise the fee to 40 €')],
  'minutes: another decision': ['minutes.docx', change('Raise the fee to 40 €', 'Raise the fee to 45 €')],
  'minutes: a decision out': ['minutes.docx', change('Paint the fence in June', '')],
  'minutes: one more question': ['minutes.docx', add('Who buys the prizes?', 'When is the summer party?')],
  'minutes: a new section': ['minutes.docx', add('## Tasks\n\n- Anna calls the hall\n- Ben buys paint', 'When is the summer party?')],
  'minutes: who was there': ['minutes.docx', change('Anna, Ben, Cem', 'Anna, Ben, Cem, Dora')],
  'minutes: a remark below the list': ['minutes.docx', add('The treasurer was not there.', 'Raise the fee to 40 €')],
  'cv: a new job on top': ['cv.docx', add('**Owner, Bakery Berg**\n2026 - today\nRun my own shop.', 'Work')],
  'cv: the first job': ['cv.docx', add('**Trainee, Mill AG**\n2012 - 2015\nLearnt the trade.', 'Made bread and cakes.')],
  'cv: one more sentence': ['cv.docx', add('Trained three apprentices.', 'Led a team of five.')],
  'cv: one more language': ['cv.docx', change('German, English', 'German, English, French')],
  'cv: the end of a job': ['cv.docx', change('2020 - today', '2020 - 2026')],
  'cv: new phone': ['cv.docx', change('0151 2345', '0170 999')],
  'table: a cost': ['table.docx', change('45', '50')],
  'table: a new row': ['table.docx', row('Flowers', 'Dora', '15')],
  'table: a new row as a text': ['table.docx', add('Flowers\tDora\t15', 'Band')],
  'table: a row out': ['table.docx', change('Drinks\tBen\t45', '')],
  'table: thanks below': ['table.docx', add('Thank you!', 'Please pay by Friday.')],
  'fuel table: a new row': ['fuel.docx', row('23 Jan', 'Jet', '59')],
  'recipe: one more ingredient': ['recipe.docx', add('1 pinch of salt', '3 eggs')],
  'recipe: more butter': ['recipe.docx', change('100 g butter', '150 g butter')],
  'recipe: a step between': ['recipe.docx', add('Peel the apples.', 'Mix flour and butter.')],
  'recipe: a last step': ['recipe.docx', add('Let it cool.', 'Bake for 40 minutes.')],
  'recipe: a tip at the end': ['recipe.docx', add('Keeps for three days.', 'Serve with cream.')],
  'hours: open on Tuesdays': ['hours.docx', change('Tuesday: closed', 'Tuesday: 10 - 14')],
  'hours: one more day': ['hours.docx', add('Friday: 9 - 17', 'Thursday: 9 - 19')],
  'hours: a price for students': ['hours.docx', add('Students 6 €', 'Adults 8 €')],
  'hours: a price': ['hours.docx', change('8 €', '9 €')],
  'fuel log: a new fill-up': ['fuel.xlsx', row('2026-01-23', 'Jet', 59)],
  'members: a new one': ['members.xlsx', row('Dora', '0304', 'Jena')],
  'weeks: the third': ['weeks.xlsx', row(3, 11)],
  'weeks: the sixth': ['weeks.xlsx', row(6, 17)],
  'shop: a new thing': ['shop.xlsx', row('Tea', 1, 2.5)],
  'shop: a price': ['shop.xlsx', cell('C3', 3.5)],
  'guests: a new one': ['guests.xlsx', row('Dora', 'yes')],
  'budget: a new cost above the total': [[['Item', 'Cost'], ['Rent', 800], ['Food', 200], ['Total', '=SUM(B2:B3)']], row('Gym', 35)],
  'places: two on the second': [[['Place', 'Who'], [1, 'Ann'], [2, 'Ben'], [3, 'Cem']], row(2, 'Dora')],
  'tables: a free one is taken': [[['Table', 'Guest'], [1, 'Ann'], [2, ''], [3, 'Cem']], row(2, 'Dora')],
  'quantities first': [[['Qty', 'Thing', 'Shop'], [2, 'Milk', 'Aldi'], [1, 'Bread', ''], [6, 'Eggs', 'Lidl']], row(1, 'Tea', 'Aldi')],
  'a column of products': [[['Item', 'Price', 'Qty'], ['A', euro(10), 2], ['B', euro(20), 3]], cell('D1', 'Sum'), cell('D2', '=B2*C2'), cell('D3', '=B3*C3')],
  'a column of shares': [[['Item', 'Price'], ['A', euro(10)], ['B', euro(20)]], cell('C2', '=B2/SUM(B2:B3)'), cell('C3', '=B3-B2')],
  'days between two dates': [[['From', 'To'], [day(46000), day(46010)]], cell('C2', '=B2-A2'), cell('D2', '=A2+14')],
  'fuel log with Total: a new fill-up': [[['Date', 'Station', 'Cost'], [day(46000), 'Shell', 60], [day(46007), 'Aral', 58], [day(46014), 'Total', 63]], row('2026-01-23', 'Jet', 59)],
  'vocabulary: a new word': [[['English', 'German'], ['bread', 'Brot'], ['sum', 'Summe'], ['total', 'gesamt']], row('milk', 'Milch')],
  'new report': text('Solar power at home', { heading: 'Solar power', paragraphs: ['It pays off.'] }, { heading: 'Costs', paragraphs: ['10,000 €'] }),
  'new letter': text('Cancellation', { paragraphs: ['Anna Berg\nLindenweg 4\n50667 Köln', 'Köln, 3 May 2026', 'Dear Sir or Madam,', 'I cancel.', 'Kind regards\nAnna Berg'] }),
  'new speech': text('Speech for Ben', { paragraphs: ['Dear Ben,', 'today you turn fifty, and we are all here.'] }, { heading: 'The early years', paragraphs: ['You were small.'] }),
  'new recipe': text('Apple cake', { heading: 'Ingredients', paragraphs: ['- 200 g flour\n- 3 eggs'] }, { heading: 'Steps', paragraphs: ['1. Mix\n2. Bake'] }),
  'new poem': text('Evening', { paragraphs: ['The sun goes down,\nthe moon comes up.'] }),
  'new story': text('The fox', { paragraphs: ['The fox ran.', '* * *', 'It slept.'] }),
  'new packing list': text('Packing', { heading: 'Bags', paragraphs: ['- Clothes\n  - Shirts\n  - Socks\n- Books'] }),
  'new sayings': text('Sayings', { heading: 'Quotes', paragraphs: ['> Less is more.', '> 50 % of people agree.'] }),
  'new text from a mail': text('Trip', { paragraphs: ['On Monday we shall meet at the station at nine, and then go on by bus to\nHamburg, where the boat waits for us.'] }),
  'new sheet: price per km': sheet(['Trip', 'Cost', 'Km', 'Per km'], ['A', '120,00 €', 400, '=B2/C2'], ['B', '90,00 €', 300, '=B3/C3'], ['Sum', '=SUM(B2:B3)', '=SUM(C2:C3)', '=B4/C4']),
  'new sheet: wages': sheet(['Day', 'Begin', 'End', 'Hours', 'Pay'], ['Mon', '08:00', '16:30', '=C2-B2', '=D2*24*15'], ['Tue', '09:00', '17:00', '=C3-B3', '=D3*24*15']),
  'new sheet: profit': sheet(['What', 'Amount'], ['Sales', '1.000,00 €'], ['Costs', '600,00 €'], ['Profit', '=B2-B3'], ['Margin', '=B4/B2']),
  'new sheet: loan': sheet(['Loan', '10000 €'], ['Rate', '5%'], ['Years', 5], ['Interest of a year', '=B1*B2'], ['Per month', '=PMT(B2/12,B3*12,-B1)']),
  'new sheet: marks': sheet(['Pupil', 'A', 'B', 'Average'], ['Ann', 2, 3, '=AVERAGE(B2:C2)'], ['Ben', 1, 2, '=AVERAGE(B3:C3)']),
  'new sheet: a remark below': sheet(['Item', 'Cost'], ['A', 5], ['B', 6], ['Prices without tax, as of January, and only for members of the club']),
  'new slides': make('pptx', 'Deck', { slides: [{ title: 'Welcome', bullets: ['Hello'] }, { title: 'Budget', bullets: ['Rent 800', 'Food 200'] }, { title: 'Thanks', bullets: ['Questions?'] }] }),
  'new slides with quotes': make('pptx', 'Facts', { slides: [{ title: 'Facts', bullets: ['> 50 % say yes', '> Less is more', '-> next step'] }] }),
}

export async function use(program: Person, what: Use, { name }: { name: string }) {
  const { asked, steps } = await (Array.isArray(what)
    ? edit(program, name, what)
    : program.turn(name, [{ make_document: what }, 'Done.']))
  const said = [...asked, ...steps].join('\n')
  const id = /document_id: (\S+)/.exec(said)?.[1]
  if (!id) return said
  const { versions } = await program.get(`/api/documents/${id}?brief`)
  return `${said}\n${officeLines(await program.download(versions.at(-1).fileId))}`
}

async function edit(program: Person, name: string, [file, ...ops]: Edit) {
  const { id } = await (typeof file === 'string'
    ? program.upload(file, readFileSync(join(import.meta.dirname, '..', 'files', file)))
    : program.upload('list.xlsx', workbookFile({ List: file.map((row) => cells(...row)).join('') })))
  return program.turn(name, [{ edit_document: { document_id: id, ops } }, 'Done.'], { files: [id] })
}
