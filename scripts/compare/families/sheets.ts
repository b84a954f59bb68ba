/** Questions about people's lists: sums, counts, what is found, in which order. */
import type { Person } from '../program.ts'

const sum = (col: string) => ({ aggregations: [{ fn: 'sum', col }, { fn: 'count' }] })
const where = (col: string, op: string, value?: string | number) => ({ where: [{ col, op, value }] })
const sort = (col: string, dir = 'asc') => ({ sort_by: col, sort_dir: dir })
const count = { aggregations: [{ fn: 'count' }] }
const all = {}

/** The lines of a list, separated by "/", and the questions. */
type Use = [list: string, ...questions: object[]]

// biome-ignore format: each use is a line
export const uses: Record<string, Use> = {
  'expenses with a total': ['Date,What,Amount/2026-01-02,Rent,800/2026-01-05,Food,120.50/2026-01-09,Fuel,60/Total,,980.50', sum('Amount')],
  'expenses, a note below': ['Date,What,Amount/2026-01-02,Rent,800/2026-01-05,Food,120.50//Paid by card', sum('Amount'), all],
  'fuel, Total in the middle': ['Date,Station,Litres,Cost/2026-01-02,Shell,40,60/2026-01-09,Total,38,58/2026-01-16,Aral,41,63', sum('Cost')],
  'fuel, Total last': ['Date,Station,Litres,Cost/2026-01-02,Shell,40,60/2026-01-09,Aral,38,58/2026-01-16,Total,41,63', sum('Cost')],
  'fuel, station first': ['Station,Litres,Cost/Shell,40,60/Aral,38,58/Total,41,63', sum('Cost')],
  'shopping with Total yoghurt': ['Item,Qty/Milk,2/Eggs,10/Total 0% yoghurt,1', sum('Qty')],
  'wine of a shop': ['Date,Shop,Amount/2026-01-02,Aldi,10/2026-01-03,Total Wine,25/2026-01-04,Lidl,15', sum('Amount')],
  'vocabulary': ['English,German/bread,Brot/total,gesamt/milk,Milch/sum,Summe', all, count],
  'members': ['Name,Phone,Town/Ann,0301,Berlin/Ben,0302,Bonn/Cem,0303,Ulm/Dora,,', count, all],
  'members with a gap': ['Name,Phone,Town/Ann,0301,Berlin/Ben,0302,Bonn//Cem,0303,Ulm/Dora,0304,Jena', count],
  'to-dos': ['Task,Who,Due,Done/Paint,Ann,2026-01-02,x/Clean,Ben,2026-01-03,//Shop,,,/Cook,,,', count, all],
  'things by group': ['Item,Qty/Tools,/Hammer,2/Saw,1/Garden,/Spade,3/Rake,1', sum('Qty'), all],
  'recipe': ['Ingredient,Grams/Flour,500/Sugar,200/Butter,300/Eggs,200', sum('Grams')],
  'the last is the sum by chance': ['Month,km/Jan,10/Feb,20/Mar,30', sum('km')],
  'points': ['Team,Points/Red,100/Blue,200/Green,300/Yellow,50', sum('Points')],
  'account': ['Date,Text,Amount,Balance/2026-01-02,Start,100,100/2026-01-03,Food,-20,80/2026-01-04,Pay,50,130', sum('Amount')],
  'account with an opening balance': ['Date,Text,Amount/,Opening balance,500/2026-01-03,Food,-20/2026-01-04,Pay,50', sum('Amount')],
  'months with subtotals': ['Month,Item,Cost/Jan,Rent,800/Jan,Food,200/Jan total,,1000/Feb,Rent,800/Feb,Food,150/Feb total,,950/Total,,1950', sum('Cost')],
  'German bank': ['Datum;Text;Betrag/02.01.2026;Miete;-800,00/05.01.2026;Gehalt;2.500,00/09.01.2026;Essen;-45,90', sum('Betrag'), where('Betrag', 'lt', 0)],
  'temperatures': ['Day,Temp/Mon,18 °C/Tue,21 °C/Wed,19 °C', { aggregations: [{ fn: 'avg', col: 'Temp' }] }, where('Temp', 'gt', 18)],
  'towns': ['Name,City/Ann,50667 Köln/Ben,10115 Berlin/Cem,50668 Köln', where('City', 'contains', 'Köln'), { q: 'köln' }],
  'flats': ['Flat,Rent/12 a,500/13 a,600/14 a,700', where('Flat', 'eq', '13 a'), all],
  'shirts': ['Shirt,Size,Price/A,42 EU,10/B,44 EU,12/C,46 EU,15', where('Size', 'eq', '44 EU'), { group_by: ['Size'], ...count }],
  'years': ['Year,Guests/2023,100/2024,150/2025,180', sum('Guests'), where('Year', 'gte', 2024)],
  'due dates': ['Who,Due/Ann,2026-01-02/Ben,/Cem,2026-02-02', where('Due', 'lt', '2026-02-01'), where('Due', 'isempty')],
  'who has not paid': ['Who,Status/Ann,paid/Ben,/Cem,open', where('Status', 'ne', 'paid'), where('Status', 'eq', 'PAID')],
  'fees': ['Who,Paid/Ann,10/Ben,/Cem,30', where('Paid', 'lt', 20), where('Paid', 'ne', 10)],
  'prices, one is free': ['Thing,Price/A,5.00/B,free/C,7.50/D,9.00', sum('Price'), sort('Price', 'desc')],
  'part numbers': ['Part,Name/100-1,A/100-2,B/200-1,C', where('Part', 'eq', '100-2')],
  'orders by month': ['Order,Name/2026-01,A/2026-02,B/2025-12,C', where('Order', 'eq', '2026-02'), sort('Order')],
  'birthdays': ['Who,Birthday/Ann,3 May/Ben,12 January/Cem,7 March', sort('Birthday'), where('Birthday', 'contains', 'March')],
  'girls called April and June': ['Name,Age/Mai,30/April,22/June,41', sort('Name'), where('Name', 'eq', 'April')],
  'chapters': ['No,Title/1.1.,Start/1.2.,More/2.1.,Next/10.1.,End', where('No', 'eq', '2.1.'), sort('No')],
  'two currencies': ['What,Cost/Hotel,120 €/Taxi,$30/Food,45 €', sum('Cost'), where('Cost', 'gt', 40)],
  'two weeks of shifts': ['Name,Mon,Tue/Ann,early,late/Ben,late,early//Name,Wed,Thu/Ann,free,late/Ben,early,free', all, count],
  'shares': ['Who,Share/Ann,25%/Ben,75%', where('Share', 'gt', '50%'), sum('Share')],
  'phone book': ['Name,Phone/Ann,+49 30 1234/Ben,0301 555/Cem,030 999', { q: '555' }],
  'guests, one column': ['Guests/Ann/Ben/Cem', count],
  'no heading': ['Ann,10/Ben,20/Cem,30', all, count],
  'working hours': ['Day,Hours/Mon,08:30/Tue,07:45/Wed,06:00', sum('Hours')],
  'parcels': ['Parcel,Weight/A,2.5 kg/B,1.2 kg/C,10 kg', sort('Weight', 'desc'), where('Weight', 'eq', '10 kg')],
  'a column called Gesamt': ['Name,Gesamt/Ann,10/Ben,20/Cem,40', sum('Gesamt')],
  'fees with a nameless total': ['Name,Fee/Ann,30/Ben,20/,50', sum('Fee')],
  'gifts, some without a name': ['Name,Gift/Ann,30/Ben,20/,50/,25', sum('Gift')],
  'rooms, named once': ['Room,Thing,Value/Kitchen,Oven,300/,Fridge,500/,Table,100/Bath,Mirror,40/,Lamp,20', sum('Value')],
  'two tables': ['Guest,Age/Ann,30/Ben,20//Dish,Price/Soup,5/Cake,4', all],
  'steps with headings': ['Step,Done,Minutes/Before,,/Pack,x,10/Lock,x,1/After,,/Unpack,,15', sum('Minutes')],
  'meter readings': ['Date,Reading/2026-01-01,100/2026-02-01,200/2026-03-01,300/2026-04-01,600', sum('Reading')],
  'loan plan': ['Year,Interest,Repaid,Left/2025,100,900,9100/2026,91,909,8191/2027,82,918,7273', sum('Repaid')],
  'income and costs': ['What,Jan,Feb/Income,,/Pay,2000,2000/Costs,,/Rent,800,800/Food,200,250/Left,1000,950', sum('Jan')],
  'new entries behind a gap': ['Date,What,Amount/2026-01-02,Rent,800/2026-01-05,Food,120//2026-02-02,Rent,800/2026-02-05,Food,130', sum('Amount')],
}

export async function use(program: Person, [list, ...questions]: Use, { name }: { name: string }) {
  const { id } = await program.upload(`${name}.csv`, `${list.replaceAll('/', '\n')}\n`)
  const calls = questions.map((question) => ({ sheet_query: { file_id: id, ...question } }))
  const { steps } = await program.turn(`About ${name}`, [calls, 'Done.'], { files: [id] })
  // Only the figures and rows, not what is said about them.
  return steps
    .map((step) => /First rows: (.*?)(?= Chart: | These counts |$)/s.exec(step)?.[1] ?? step)
    .join('\n')
}
