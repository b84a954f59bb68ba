import { isDeepStrictEqual } from 'node:util'
import { type PersonProfile, whoIs } from '../../common/people/person.ts'
import type { ToolContext, Undo } from '../../common/tools.ts'

/** Does something to profiles. Gives what that returned, and the way back. */
export function changingProfiles<Done>(
  { app: { people, memory }, owner }: ToolContext,
  change: () => Done,
): { done: Done; undo?: Undo } {
  const before = new Map(structuredClone(people.list({ owner })).map((person) => [person.id, person]))
  const memories = memory.list(owner)
  const done = change()
  const changed = people.list({ owner }).filter((person) => !isDeepStrictEqual(person, before.get(person.id)))
  if (!changed.length) return { done }
  const ids = changed.map(({ id }) => id)
  // What a profile has lost is remembered no longer.
  const kept = new Set(memory.list(owner).map(({ id }) => id))
  const forgotten = memories.filter(({ id }) => !kept.has(id))
  const undo = {
    changed: changed.map((person) => toldOf(person, before.get(person.id))).join('; '),
    left: () => ids.map((id) => withoutUse(people.get(id, { owner }))),
    run: () => {
      people.putBack(
        ids.flatMap((id) => before.get(id) ?? []),
        ids.filter((id) => !before.has(id)),
      )
      memory.putBack(forgotten)
    },
  }
  return { done, undo }
}

/** Whoever is spoken of counts as seen. */
const withoutUse = (person?: PersonProfile) => person && { ...person, lastSeenAt: undefined }

function toldOf(person: PersonProfile, before?: PersonProfile): string {
  const known = new Set(before?.facts.map(({ text }) => text))
  // A memory stands there behind the name.
  const news = person.facts.flatMap(({ text }) =>
    known.has(text) ? [] : text.replace(`${person.name}: `, ''),
  )
  const verb = before ? 'Changed the profile of' : 'Added a profile of'
  return news.length ? `Noted of ${whoIs(person)}: ${news.join('; ')}` : `${verb} ${whoIs(person)}`
}
