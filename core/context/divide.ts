import { sum } from '../../common/numbers.ts'
import type { Window } from '../models/window.ts'

/** Tokens of each part of a request. */
export interface Parts {
  /** The system message. */
  prompt: number
  /** Definitions. */
  tools: number
  /** What stands for the earliest turns. */
  summary: number
  /** Turns between the summary and the last. */
  older: number
  /** The turn before the question. */
  last: number
  /** The newest message of the person, with its files. */
  question: number
  /** What the model has done about it so far. */
  turn: number
}

/** What each part may take at the most: of the room for all. */
const MOST = { prompt: 1 / 2, tools: 1 / 4, summary: 1 / 8 }

/** Tokens that everyday tools take. A small window gives up more of its room for them. */
const EVERYDAY_TOOLS = 1220
const MOST_OF_SMALL_ROOM = 2 / 5

/** What definitions may always take. */
const shareOfTools = (room: number) =>
  Math.max(room * MOST.tools, Math.min(EVERYDAY_TOOLS, room * MOST_OF_SMALL_ROOM))

/** What is kept for these beside a question of any length: of the room for all that was said. */
const LEAST = { turn: 3 / 8, last: 1 / 4 }

/** Older turns that take no more of that stay as they are: to sum them up would only cost time. */
const FEW = 1 / 6

/**
 * Older turns and steps leave in shares of the room, not one by one. Were each request to lose only what it must,
 * each would differ from the one before, and a model server would read everything again.
 */
const STEP = 1 / 4

/** Definitions take what a server reads in some seconds: tokens, by what it has told of its speed. */
const PATIENCE = 5
/** A speed is never told twice alike, and each chat should begin with the same tools. */
const READ_SOON = [5000, 3000, 1500]
const MOST_OF_WINDOW = 1 / 3

interface Division {
  /** The share of the window from which on older turns are summed up, also when they would still fit. */
  threshold?: number
  /** The tools have given way already, and the rest has to do without their room. */
  areToolsChosen?: boolean
}

export interface Shares extends Parts {
  /** Older turns should be summed up now. */
  isOver: boolean
}

/** How many tokens of a model's window each part of a talk gets, by how many it would take. */
export function divide(
  { size, room }: Pick<Window, 'size' | 'room'>,
  needs: Parts,
  { threshold = 1, areToolsChosen }: Division = {},
): Shares {
  const total = sum(Object.values(needs))
  const tools = areToolsChosen ? needs.tools : toolsBeside(room, needs, total)
  const shares = total > room ? shareOut(room, { ...needs, tools }) : needs
  // A summary takes a while. Of little, or again in the middle of an answer, it only saves what would be lost.
  const isWorthIt = needs.older >= room * STEP && !(needs.turn && needs.summary)
  const isEarly = total > size * threshold && isWorthIt
  return { ...shares, isOver: isEarly || shares.older < needs.older }
}

/** Tools give way to all that was said, but for the older turns. */
function toolsBeside(room: number, { tools, older }: Parts, total: number): number {
  const spare = room - (total - tools - older)
  const least = shareOfTools(room)
  return tools <= spare ? tools : Math.min(tools, Math.max(least, spare - (spare % (least / 2))))
}

function shareOut(room: number, needs: Parts): Parts {
  const { tools } = needs
  const prompt = Math.min(needs.prompt, room * MOST.prompt)
  const summary = Math.min(needs.summary, room * MOST.summary)
  const talk = room - prompt - summary - tools
  const few = needs.older <= talk * FEW ? needs.older : 0

  const said = talk - few
  const left = said - needs.question - needs.turn - needs.last
  if (left >= 0) {
    const lost = Math.ceil(Math.max(0, needs.older - left) / (room * STEP)) * room * STEP
    return { ...needs, prompt, summary, older: few || Math.max(0, needs.older - lost) }
  }
  // Room is kept for steps, so that what stands before them is cut once, and not again with each of them.
  const before = said * (1 - LEAST.turn)
  const spare = needs.turn <= said - before ? before - needs.question : 0
  const last = Math.min(needs.last, Math.max(spare, said * LEAST.last))
  const question = Math.min(needs.question, before - last)
  const most = said - last - question
  const turn = needs.turn > most ? most * (1 - STEP) : needs.turn
  return { prompt, tools, summary, older: few, last, question, turn }
}

/** What is kept of a summary, so that no longer one need be written. */
export const roomForSummary = ({ room }: Pick<Window, 'room'>) => Math.floor(room * MOST.summary)

/** What definitions may take when they are chosen for a talk, and with what it turns out to be about. */
export function roomForTools(
  { size, room, speed = 0 }: Pick<Window, 'size' | 'room' | 'speed'>,
  isLocal: boolean,
) {
  const most = Math.floor(size * MOST_OF_WINDOW)
  if (!isLocal) return { everyday: most, atFirst: most, later: most }
  const soon = READ_SOON.find((tokens) => tokens <= speed * PATIENCE) ?? READ_SOON.at(-1)!
  const share = shareOfTools(room)
  // Everyday tools are told in few words, and nearly every talk needs some.
  const everyday = Math.min(share, READ_SOON[0])
  return { everyday, atFirst: Math.min(share, soon), later: Math.min(most, READ_SOON[0]) }
}
