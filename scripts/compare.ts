/**
 * `npm run compare COMMIT [family …]`: does ordinary uses on that version and on the files as they are now, and prints
 * those that end differently. `COMMIT..COMMIT` compares two commits. There are no expected values: whoever reads it
 * knows what was meant to change.
 *
 * A use is a line in a table of `compare/families/`, a family a file there. Add what people do daily, under a name
 * that tells others at a glance what somebody did. The versions start once for a family: a use leaves nothing behind
 * that the next would meet, and each says something else to the model.
 */
import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs'
import { availableParallelism, tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { presentState, stateAt } from './compare/copies.ts'
import { difference, plain } from './compare/difference.ts'
import { type Program, startProgram } from './compare/program.ts'

export interface Family {
  uses: Record<string, any>
  /** Does one of them, and says how it ended, without what changes from run to run. */
  use(program: Program, use: any, about: { name: string; shared: any }): Promise<string>
  /** What all uses need. */
  setUp?(program: Program): Promise<unknown>
  /** How many are done at the same time. */
  lanes?: number
}

type Outcomes = Record<string, string>

const FAMILIES = join(import.meta.dirname, 'compare', 'families')
/** Milliseconds. */
const PATIENCE = 120_000
const FAILED = 'failed: '
/** Each takes two programs. */
const FAMILIES_AT_ONCE = Math.max(1, Math.floor(Math.min(availableParallelism(), 4) / 2))

const all = readdirSync(FAMILIES).map((file) => basename(file, '.ts'))
const [range, ...asked] = process.argv.slice(2)
const unknown = asked.filter((name) => !all.includes(name))
if (!range || unknown.length) {
  for (const name of unknown) console.error(`There is no family "${name}".`)
  console.error(`Usage: npm run compare COMMIT [family …]\nFamilies: ${all.join(' ')}`)
  process.exit(2)
}
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => process.exit(1))

const [from, to] = range.split('..')
const versions = await Promise.all([stateAt(from), to ? stateAt(to) : presentState()]).catch((error) => {
  console.error(
    `${error.stderr || error.message}\nOne version cannot start. Is somebody in the middle of a change?`,
  )
  process.exit(1)
})
const folder = mkdtempSync(join(tmpdir(), 'brennic-compared-'))
const total = { uses: 0, differ: 0, onlyOnce: [] as string[], notDone: [] as string[] }
const waiting = await Promise.all(
  (asked.length ? asked : all).map(async (name) => {
    const family: Family = await import(join(FAMILIES, `${name}.ts`))
    return { name, family }
  }),
)
// Those with a window take longest, and so begin.
waiting.sort((a, b) => (b.family.lanes ?? 0) - (a.family.lanes ?? 0))
await Promise.all(
  Array.from({ length: FAMILIES_AT_ONCE }, async () => {
    for (let next = waiting.shift(); next; next = waiting.shift())
      await compare(next.name, next.family).catch((error) =>
        console.log(`\n== ${next?.name} could not be done: ${error.message}`),
      )
  }),
)
if (total.notDone.length) console.log(`\nCould be done on neither version: ${total.notDone.join('; ')}`)
if (total.onlyOnce.length) console.log(`\nDiffered once, and not again: ${total.onlyOnce.join('; ')}`)
console.log(`\n${total.differ} of ${total.uses} uses differ. All outcomes: ${folder}`)
process.exit()

async function compare(name: string, family: Family): Promise<void> {
  const uses = Object.keys(family.uses)
  const [before, after] = await onBoth(family, uses)
  // Whoever tidies up the temporary files does so at any time.
  mkdirSync(folder, { recursive: true })
  for (const [version, outcomes] of Object.entries({ before, after }))
    writeFileSync(
      join(folder, `${name}.${version}.txt`),
      uses.map((use) => `## ${use}\n${outcomes[use]}\n\n`).join(''),
    )
  const first = uses.filter((use) => before[use] !== after[use])
  // Once more, alone: what was chance does not come again.
  const again = first.length ? await onBoth(family, first) : []
  const differs = (use: string) =>
    [before, again[0]].every((old) => [after, again[1]].every((now) => old[use] !== now[use]))
  const differing = first.filter(differs)
  total.onlyOnce.push(...first.filter((use) => !differs(use)).map((use) => `${name}: ${use}`))
  total.notDone.push(
    ...uses
      .filter((use) => [before, after].every((one) => one[use].startsWith(FAILED)))
      .map((use) => `${name}: ${use}`),
  )
  total.uses += uses.length
  total.differ += differing.length
  console.log(`\n== ${name}: ${differing.length} of ${uses.length} differ`)
  const alike = Map.groupBy(differing, (use) => difference(before[use], after[use]))
  for (const [text, which] of alike) console.log(`${which.join('; ')}\n${text}`)
}

function onBoth(family: Family, uses: string[]): Promise<Outcomes[]> {
  return Promise.all(versions.map((version) => doUses(version, family, uses)))
}

async function doUses(version: string, family: Family, uses: string[]): Promise<Outcomes> {
  const outcomes: Outcomes = {}
  const program = await startProgram(version)
  try {
    const shared = await family.setUp?.(program)
    const left = [...uses]
    const lane = async () => {
      for (let name = left.shift(); name; name = left.shift()) {
        const late = sleep(PATIENCE, `${FAILED}it takes too long`, { ref: false })
        const use = family.use(program, family.uses[name], { name, shared })
        const outcome = await Promise.race([use, late]).catch((error) => FAILED + error.message)
        outcomes[name] = plain(outcome, program)
      }
    }
    await Promise.all(Array.from({ length: family.lanes ?? 1 }, lane))
  } finally {
    await program.quit()
  }
  return outcomes
}
