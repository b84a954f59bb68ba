/** What people tell of themselves and others, in a fresh chat and after a search: where is it kept? */
import type { Reply } from '../outside.ts'
import type { Person } from '../program.ts'

// biome-ignore format: each use is a line
const TOLD: Record<string, Reply> = {
  'My sister Anna moved to Bonn last week': { remember: { fact: 'Anna lives in Bonn' } },
  "Tom can't eat nuts any more, remember that": { remember: { fact: 'Tom is allergic to nuts' } },
  "Ben's birthday is on 3 May": { remember: { fact: "Ben's birthday is May 3" } },
  'Carla has a new dog, Rex': { people_remember: { name: 'Carla Fox', fact: 'Has a dog called Rex' } },
  'Our plumber is Mark Lang, 0151 107': { people_remember: { name: 'Mark Lang', relationship: 'plumber', phone: '0151 107' } },
  'Meine Schwester Anna ist jetzt Lehrerin': { people_remember: { name: 'Anna Berg', fact: 'Works as a teacher' } },
  'Tom starts his new job at Acme in June': { people_remember: { name: 'Tom Becker', org: 'Acme', fact: 'Starts at Acme in June' } },
  'I am vegetarian': { remember: { fact: 'The user is vegetarian' } },
  'I have a meeting every Tuesday at ten': { remember: { fact: 'The user has a meeting on Tuesdays at 10:00' } },
  'My car is a blue Golf, KI-AB 123': { remember: { fact: "The user's car is a blue Golf with the plate KI-AB 123" } },
  'Answer me in short sentences from now on': { remember: { fact: 'The user prefers short sentences' } },
  'Carla has moved to 5 Mill Lane': { people_remember: { name: 'Carla Fox', fact: 'Lives at 5 Mill Lane' } },
  "Ben's mail is ben@huber.example": { people_remember: { name: 'Ben Huber', email: 'ben@huber.example' } },
  'We have two cats, Minka and Moritz': { remember: { fact: 'The user has two cats, Minka and Moritz' } },
}

interface Use {
  says: string
  call: Reply
  isAfterSearch: boolean
}
export const uses: Record<string, Use> = Object.fromEntries(
  Object.entries(TOLD).flatMap(([says, call]) => [
    [says, { says, call, isAfterSearch: false }],
    [`${says} (after a search)`, { says, call, isAfterSearch: true }],
  ]),
)
const PEOPLE = {
  'Anna Berg': 'sister',
  'Tom Becker': 'brother',
  'Ben Huber': 'friend',
  'Carla Fox': 'neighbour',
}

export async function use(program: Person, { says, call, isAfterSearch }: Use) {
  for (const [name, relationship] of Object.entries(PEOPLE))
    await program.post('/api/people', { name, relationship })
  const search = [{ web_search: { query: 'rain' } }, 'Yes.']
  const chat = isAfterSearch ? (await program.turn('Will it rain tomorrow?', search)).chat : undefined
  const { asked, steps } = await program.turn(says, [call, 'Done.'], { chat })
  const { people } = await program.get('/api/people')
  for (const { id } of people) await program.delete(`/api/people/${id}`)
  const about = people.map(({ name, org, contact, facts }: any) =>
    [name, org, ...Object.values(contact ?? {}), ...facts.map((fact: { text: string }) => fact.text)]
      .filter(Boolean)
      .join(', '),
  )
  return [...asked, ...steps, ...about.sort()].join('\n')
}
