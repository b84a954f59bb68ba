import type { App } from '../../common/app.ts'
import { localDate } from '../../common/dates.ts'
import { subjectWords } from '../../common/everyday-words.ts'
import { learnedAt, sortMemories } from '../../common/memory.ts'
import { sum } from '../../common/numbers.ts'
import type { MemoryEntry, Settings } from '../../common/settings.ts'

const PROMPT_CHAR_CAP = 6000
const FURTHER_CHAR_CAP = 1000
/** People move, and change their work and their diet. */
const LATER_HOLDS =
  'The newest first, with the day on which the user said so. Where two differ, the later one holds.'

interface MemoryScope {
  projectId?: string | null
  owner?: string | null
  /** What was remembered later stands with the question. */
  talkBegan?: number
}

/** The remembered facts that may go into a prompt. */
export function memoryBlock(settings: Settings, scope: MemoryScope): string {
  const lines = promptLines(memoriesFor(settings, scope).known)
  return lines.length
    ? `\n\n## Things you remember (approved memories)\n${LATER_HOLDS}\n${lines.join('\n')}`
    : ''
}

/**
 * What goes with a question: what was remembered since the talk began, and of the memories for which the prompt has no
 * room any more those that the question is about.
 */
export function furtherMemoryBlock(settings: Settings, scope: MemoryScope, question: string): string {
  const { known, newer } = memoriesFor(settings, scope)
  const others = known.slice(promptLines(known).length)
  const asked = subjectWords(others.length ? question : '')
  const fitting = others.filter(({ text }) => !asked.isDisjointFrom(subjectWords(text)))
  const lines = [...promptLines(newer), ...promptLines(fitting, FURTHER_CHAR_CAP)]
  return lines.length ? `\n\n## Further things you remember\n${LATER_HOLDS}\n${lines.join('\n')}` : ''
}

/** Each question has room for few. More of them are worth that the server reads the whole talk again. */
function memoriesFor(settings: Settings, scope: MemoryScope) {
  const { talkBegan = Infinity } = scope
  const entries = entriesForPrompt(settings, scope)
  const newer = entries.filter(({ updatedAt }) => updatedAt > talkBegan)
  const areFew = sum(newer.map(({ text }) => text.length)) <= FURTHER_CHAR_CAP
  return areFew
    ? { newer, known: entries.filter((entry) => !newer.includes(entry)) }
    : { newer: [], known: entries }
}

/** For each question once, however often its prompt is built. The counts reach the disk with the next save. */
export function countMemoryUse(
  { store }: App,
  { chatId, ...scope }: MemoryScope & { chatId?: string | null },
) {
  if (store.leavesNoTrace(chatId)) return
  const entries = entriesForPrompt(store.settings, scope)
  for (const entry of entries.slice(0, promptLines(entries).length)) {
    entry.lastUsedAt = Date.now()
    entry.useCount++
  }
}

function entriesForPrompt({ memory }: Settings, { projectId, owner }: MemoryScope): MemoryEntry[] {
  return sortMemories(memory)
    .filter((entry) => entry.status === 'active')
    .filter((entry) => !owner || entry.owner === owner)
    .filter((entry) => entry.scope !== 'project' || (!!projectId && entry.projectId === projectId))
}

/** Those that come first have room first. A first line that is too long is cut; a later one ends the list. */
function promptLines(entries: MemoryEntry[], cap = PROMPT_CHAR_CAP): string[] {
  const lines: { at: number; line: string }[] = []
  let room = cap
  for (const entry of entries) {
    const at = learnedAt(entry)
    const line = `- ${localDate(at)}: ${entry.text}`
    if (lines.length && line.length > room) break
    lines.push({ at, line: line.slice(0, cap) })
    room -= line.length + 1
  }
  return lines.sort((a, b) => b.at - a.at).map(({ line }) => line)
}
