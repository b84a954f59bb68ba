// Rooms import each other one way only. This names every circle of rooms, with an import for each step of it.
import { importsIn } from './imports.mjs'
import { say } from './run.mjs'

/** The folders whose own folders are rooms. */
const HOUSES = ['core', 'src/components']

/** @param {string} file */
function roomOf(file) {
  const house = HOUSES.find((house) => file.startsWith(`${house}/`))
  const [room, inside] = house ? file.slice(house.length + 1).split('/') : []
  return inside && `${house}/${room}`
}

/** For each room, the rooms that it imports and one place where it does. */
function doors() {
  /** @type {Map<string, Map<string, string>>} */
  const found = new Map()
  for (const { file, target } of importsIn(HOUSES)) {
    const from = roomOf(file)
    const to = roomOf(target)
    if (from && to && to !== from)
      found.set(from, (found.get(from) ?? new Map()).set(to, `${file} → ${target}`))
  }
  return found
}

/**
 * The shortest way from a room back to itself.
 * @param {Map<string, Map<string, string>>} all
 * @param {string} start
 */
function circleThrough(all, start) {
  const ways = new Map([[start, /** @type {string[]} */ ([])]])
  for (const [room, way] of ways) {
    for (const [next, step] of all.get(room) ?? []) {
      if (next === start) return [...way, step]
      if (!ways.has(next)) ways.set(next, [...way, step])
    }
  }
}

const all = doors()
const circles = [...all.keys()].map((room) => circleThrough(all, room)).filter((circle) => !!circle)
// One wrong import closes many circles: the shortest is enough to find it by.
const told = new Set()
for (const circle of circles.sort((a, b) => a.length - b.length)) {
  if (!circle.some((step) => told.has(step))) say(`These rooms import each other:\n  ${circle.join('\n  ')}`)
  for (const step of circle) told.add(step)
}
if (!told.size) process.exit(0)
say(
  'Take out the import that leads up (docs/architecture.md shows which room lies above), and use `app` instead.',
)
process.exit(1)
