/** Web pages as the browser tools read and work them: what does the model see, and how long does it take? */
import type { Program } from '../program.ts'

const rows = <T>(list: T[], make: (one: T) => string) => list.map(make).join('')
// biome-ignore format: each use is a line
const OFFERS = ['Boots 80 €', 'Hat 20 €', 'Coat 90 €', 'Scarf 15 €', 'Gloves 12 €', 'Belt 25 €', 'Socks 5 €', 'Cap 18 €']

/** What is done on a page: `['click', 'Buy']`, `['type', 'Name', 'Anna']`, `['select', 'Size', 'L']`. */
type Act = [tool: 'click' | 'type' | 'select', what: string, value?: string]
type Use = [html: string, ...acts: Act[]]

// biome-ignore format: each use is a line
export const uses: Record<string, Use> = {
  'news': ['<header><nav><a href="/a">Home</a> <a href="/b">Sport</a></nav></header><main><h1>Storm in the north</h1><p>Trees fell in Kiel.</p><p>Read <a href="/more">more about the storm</a>.</p></main><footer><a href="/i">Imprint</a></footer>'],
  'sign-in': ['<form><label>E-mail <input name=mail></label><label for=p>Password</label><input id=p type=password><label><input type=checkbox> Stay signed in</label><button>Sign in</button> <a href="#">Forgot?</a></form>', ['type', 'E-mail', 'anna@x.example']],
  'address in a table': ['<table><tr><td>First name</td><td><input></td><td>Last name</td><td><input></td></tr><tr><td>Street</td><td colspan=3><input></td></tr></table><button>Next</button>'],
  'address in columns': ['<style>.r{display:flex;gap:20px}.r div{width:200px}</style><div class=r><div>First name<br><input></div><div>Last name<br><input></div></div><div class=r><div>City<br><input></div><div>Zip<br><input></div></div>'],
  'orders': [`<table><tr><th>Order</th><th>Sum</th><th></th></tr>${rows([1, 2, 3], (n) => `<tr><td>Order ${n}</td><td>${n * 10} €</td><td><button>Details</button><button>Cancel</button></td></tr>`)}</table>`],
  'switches': [`<style>.s{display:flex;justify-content:space-between;width:400px;padding:10px}</style>${rows(['Dark mode', 'News by mail', 'Sounds'], (t) => `<div class=s><span>${t}</span><input type=checkbox role=switch></div>`)}`],
  'country': ['<label>Country <select><option>Germany<option>France<option>Italy</select></label><label>Size <select><option>S<option selected>M<option>L</select></label>', ['select', 'Country', 'Italy']],
  'cookies': ['<p>Welcome to the shop</p><a href="/x">Shoes</a><div id=c style="position:fixed;inset:0;background:#0008"><div role=dialog style="background:#fff;margin:100px"><p>We use cookies</p><button onclick="c.remove()">Accept</button><button>Decline</button></div></div>', ['click', 'Accept']],
  'slider with offers': [`<h1>Sale</h1><button aria-label="Next" onclick="t.style.transform='translateX(-'+(x+=200)+'px)'">›</button><div style="overflow:hidden;width:800px"><div id=t style="display:flex;transition:transform .3s">${rows(OFFERS, (n) => `<div style="flex:0 0 200px"><a href="/p"><b>${n}</b></a><p>20 % off</p></div>`)}</div></div><script>let x=0</script>`],
  'prices of six months': [`<h1>Prices</h1><div style="overflow:hidden;width:600px"><div style="display:flex">${rows(['Jan 50 €', 'Feb 50 €', 'Mar 60 €', 'Apr 70 €', 'May 80 €', 'Jun 90 €'], (n) => `<section style="flex:0 0 300px"><h3>${n}</h3>per night</section>`)}</div></div><button>Next months</button>`],
  'offers side by side': [`<h1>Sale</h1><div style="overflow-x:auto;width:800px;display:flex">${rows(OFFERS, (n) => `<div style="flex:0 0 200px"><b>${n}</b></div>`)}</div>`],
  'three plans': ['<style>.g{display:grid;grid-template-columns:repeat(3,400px);overflow:hidden;width:900px}</style><div class=g><div><h3>Basic</h3>5 €</div><div><h3>Plus</h3>9 €</div><div><h3>Pro</h3>19 €</div></div>'],
  'steps of an order': ['<style>.x{overflow:hidden;width:500px;display:flex}.x>*{flex:0 0 500px}</style><div class=x><div>Step 1: your name <input placeholder=Name></div><div>Step 2: your address <input placeholder=Street></div></div><button>Next</button>'],
  'ticker': ['<div style="overflow:hidden;white-space:nowrap;width:300px"><span>Breaking: Storm closes the harbour of Kiel until Friday, ferries wait, and trains are late</span></div>'],
  'timetable': ['<style>table{user-select:none}td{padding:8px}</style><table><tr><th>Mon<th>Tue<th>Wed</tr><tr><td>8:00 Maths<td>8:00 English<td></tr><tr><td>9:00 Art<td><td>9:00 Music</tr></table>'],
  'bank': ['<body style="user-select:none"><h1>My bank</h1><p>Balance 300 €</p><button>Pay</button>'],
  'many links': [`${rows(Array.from({ length: 500 }, (_, i) => i), (i) => `<a href="/p${i}">Page ${i}</a> `)}<button>Last</button>`],
  'tabs': ['<div role=tablist><button role=tab aria-selected=true>Info</button><button role=tab>Reviews</button></div><div role=tabpanel>About the phone</div><div role=tabpanel hidden>Good phone</div>'],
  'opening hours to unfold': ['<details><summary>Opening hours</summary>Mon 9-17</details><details open><summary>Address</summary>Main street 1</details>', ['click', 'Opening hours']],
  'delivery': ['<fieldset><legend>Delivery</legend><label><input type=radio name=d checked> Standard</label><label><input type=radio name=d> Express</label></fieldset><input type=number value=1 aria-label=Quantity><input type=date aria-label=Day value=2026-05-03>', ['click', 'Express']],
  'mails with buttons on hover': ['<style>li .b{visibility:hidden}li:hover .b{visibility:visible}</style><ul><li>Mail from Ann <button class=b>Delete</button></li><li>Mail from Ben <button class=b>Delete</button></li></ul>'],
  'menu on hover': ['<style>.m ul{display:none}.m:hover ul{display:block}</style><div class=m><a href="#">Products</a><ul><li><a href="/s">Shoes</a><li><a href="/h">Hats</a></ul></div>'],
  'buttons that are none': ['<style>.b{cursor:pointer;display:inline-block;padding:8px;background:#eee}</style><div class=b onclick="t.textContent=\'sent\'">Send</div><div class=b>Save draft</div><p id=t>new</p>', ['click', 'Send']],
  'buttons with pictures': ['<button aria-label="Close">×</button><button title="Search"><svg width=20 height=20></svg></button><a href="/cart"><img alt="Cart" width=20 height=20></a>'],
  'wide table': [`<div style="overflow-x:auto;width:400px"><table style="width:1200px"><tr>${rows(['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun'], (m) => `<td style="width:200px">${m} <button>Open</button></td>`)}</tr></table></div>`],
  'map in a frame': ['<h1>Map</h1><iframe srcdoc="<button>Zoom in</button><p>Berlin</p>"></iframe>'],
  'folded menu': ['<div style="display:flex"><aside style="width:0;overflow:hidden"><a href="/hidden">Hidden menu</a></aside><main>Content <a href="/ok">Shown</a></main></div>'],
  'recipe': ['<h1>Apple cake</h1><h2>Ingredients</h2><ul><li>200 g flour<li>3 eggs</ul><h2>Steps</h2><ol><li>Mix<li>Bake</ol>'],
  'a click': ['<button onclick="t.textContent=\'done\'">Go</button><p id=t>new', ['click', 'Go']],
  'a click that logs slowly': ['<button onclick="t.textContent=\'done\';fetch(\'/slow-4000\')">Go</button><p id=t>new', ['click', 'Go']],
  'a page that waits for news': ['<h1>Chat</h1><p>No new message</p><script>(async()=>{while(1)await fetch("/slow-20000")})()</script>'],
  'a page that asks often': ['<h1>Scores</h1><p>1:0</p><script>setInterval(()=>fetch("/slow-80"),100)</script>'],
  'results that come late': ['<button onclick="setTimeout(()=>t.textContent=\'3 flights\',800)">Search</button><p id=t>', ['click', 'Search']],
}

/** Milliseconds, and what is said of whatever took no longer. */
const PACES: [ms: number, pace: string][] = [
  [2200, 'quick'],
  [4500, 'about 3 seconds'],
  [Infinity, 'over 4 seconds'],
]

export async function use(program: Program, [html, ...acts]: Use, { name }: { name: string }) {
  const told: string[] = []
  const call = async (tool: string, args: object) => {
    const start = Date.now()
    const text = await program.tool(`browser_${tool}`, args)
    const [, pace] = PACES.find(([ms]) => Date.now() - start < ms)!
    told.push(`${text}\n(${tool}: ${pace})`)
  }
  await call('open', { url: program.outside.page(name, html) })
  for (const [tool, what, value] of acts) {
    const ref = Number(new RegExp(`^\\[(\\d+)\\] .*${what}`, 'm').exec(told.at(-1)!)?.[1])
    await call(tool, { ref, ...(tool === 'type' && { text: value }), ...(tool === 'select' && { value }) })
  }
  return told.join('\n')
}
