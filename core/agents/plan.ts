import { errorText } from '../../common/errors.ts'
import { toModelRef } from '../../common/models/model-ref.ts'
import type { ModelRef } from '../../common/models/models.ts'
import { clampTo } from '../../common/numbers.ts'
import { isRecord } from '../../common/records.ts'
import { oneLine, textOf, truncate } from '../../common/text.ts'
import { markedLines, parseJsonLoose } from '../models/read-reply.ts'
import { wholeReply } from '../models/whole-reply.ts'
import { hideSecrets } from '../system/hide-secrets.ts'
import type { AgentManager } from './agent-manager.ts'
import type { Progress } from './wait.ts'

const AGENTS_PER_AREA = 25
const AREAS = { least: 3, most: 120 }
/** Each area is asked for so much more than its share, since duplicates drop out. */
const SPARE = 0.15
const AREA_LIST_TOKENS = 12_000
const ASSIGNMENT_TOKENS = { base: 6000, each: 120, most: 32_000 }
const CONTEXT_NOTE = 6000
const OTHER_AREAS = 2500
const KEY_LENGTH = 140

/** Where a plan falls short, assignments are given out again, to be looked at in another way. */
const LENSES = [
  'with current sources and real numbers',
  'looking for mistakes, edge cases and failure modes',
  'comparing how the best competitors or experts handle it',
  'with step-by-step detail someone could act on today',
  'checking codes, standards and best practices',
  'focusing on cost, time and risk',
]

export interface PlanEntry {
  area: string
  focus: string
}

interface PlanOptions {
  goal: string
  count: number
  /** Areas that the caller names; with `count` of them or more, each is one assignment. */
  items?: unknown[]
  /** What all agents are given. */
  contextNote?: string
  /** What the agents work on. */
  model?: ModelRef | string | null
  signal?: AbortSignal
  progress?: Progress
  /** Whose usage the planning counts as. */
  chatId?: string | null
  owner?: string | null
  /** Hears why a part of the plan is missing: agents that share it do the same work. */
  onFailure?(reason: string): void
}

export async function planSwarm(manager: AgentManager, options: PlanOptions): Promise<PlanEntry[]> {
  const { count, items = [] } = options
  const given = [...new Set(cleaned(items))]
  if (given.length >= count) return given.slice(0, count).map((item) => ({ area: item, focus: item }))

  const areas = given.length ? given : await nameAreas(manager, options)
  const lists = withoutDuplicates(await writeAssignments(manager, options, areas), areas)
  const plan = filledUp(pickedEvenly(lists, count), count)
  // Neighbours are merged together, so each area's workers sit side by side.
  const place = new Map(areas.map((area, index) => [area, index]))
  return plan.sort((a, b) => place.get(a.area)! - place.get(b.area)!)
}

async function nameAreas(manager: AgentManager, options: PlanOptions): Promise<string[]> {
  const { goal, count, progress } = options
  const wanted = clampTo(Math.ceil(count / AGENTS_PER_AREA), AREAS)
  progress?.(`Planning ${count} assignments: choosing ${wanted} areas`)
  const named = await askForList(manager, options, AREA_LIST_TOKENS, [
    `You are planning a swarm of ${count} AI research agents that all work at the same time.`,
    ...background(options),
    `List ${wanted} distinct, non-overlapping areas that together cover the whole goal. Each area is a short phrase of 3 to 10 words.`,
    `Reply with only a JSON array of ${wanted} strings.`,
  ])
  return named.length ? [...new Set(named)].slice(0, wanted) : [goal]
}

/** One list for each area, all asked for at once. */
function writeAssignments(manager: AgentManager, options: PlanOptions, areas: string[]) {
  const { count, progress } = options
  const share = Math.ceil(count / areas.length)
  const wanted = share + Math.max(1, Math.ceil(share * SPARE))
  const { base, each, most } = ASSIGNMENT_TOKENS
  let planned = 0
  progress?.(`Planning ${count} assignments across ${areas.length} areas`)

  const write = async (area: string) => {
    if (share <= 1) return [area]
    await manager.turnstile.pass()
    const others = truncate(areas.filter((other) => other !== area).join('; '), OTHER_AREAS)
    const list = await askForList(manager, options, Math.min(most, base + wanted * each), [
      `You are planning one part of a swarm of ${count} AI research agents that all work at the same time.`,
      ...background(options),
      `This part covers the area: "${area}".`,
      ...(others ? [`Other agents cover these areas, so stay out of them: ${others}`] : []),
      '',
      `Write ${wanted} distinct assignments inside this area, one per agent. Each is one specific sentence saying exactly what that agent should find, check, compare or produce, so no two agents do the same work.`,
      `Reply with only a JSON array of ${wanted} strings.`,
    ])
    progress?.(`Planned ${++planned} of ${areas.length} areas`)
    return list
  }
  return Promise.all(areas.map(write))
}

const background = ({ goal, contextNote }: PlanOptions) => [
  `Overall goal: ${goal}`,
  contextNote ? `\nThe agents share this context:\n${truncate(contextNote, CONTEXT_NOTE)}\n` : '',
]

/** A planner that fails gives an empty list; only a stop ends the planning. */
async function askForList({ app }: AgentManager, options: PlanOptions, maxTokens: number, lines: string[]) {
  const { signal, chatId, owner } = options
  const { agentModel } = app.store.settings
  const own = toModelRef(options.model, agentModel)
  try {
    const answer = await app.models.complete({
      // What local models are to do, no other plans.
      ref: own.provider === 'local' ? own : { ...agentModel },
      messages: [{ role: 'user', content: lines.join('\n') }],
      maxTokens,
      reasoningEffort: 'medium',
      signal,
      meta: { chatId, owner, kind: 'planner' },
    })
    const reply = wholeReply(answer)
    const given = parseJsonLoose(reply)
    const list = cleaned(Array.isArray(given) ? given : markedLines(reply))
    if (!list.length) throw new Error('The model wrote no list.')
    return list
  } catch (error) {
    if (signal?.aborted) throw new Error('Stopped')
    options.onFailure?.(hideSecrets(app, errorText(error)))
    return []
  }
}

/** Models write records where texts were asked for. */
function cleaned(items: unknown[]): string[] {
  return items
    .map((item) =>
      isRecord(item) ? item.assignment || item.focus || item.task || item.name || item.title : item,
    )
    .map((text) => oneLine(textOf(text)))
    .filter(Boolean)
}

/** An area for which nothing was written is its own assignment. */
function withoutDuplicates(lists: string[][], areas: string[]): PlanEntry[][] {
  const seen = new Set<string>()
  const isNew = (focus: string) => {
    const key = focus
      .toLowerCase()
      .replace(/[^\p{L}\p{N}]+/gu, ' ')
      .trim()
      .slice(0, KEY_LENGTH)
    return !seen.has(key) && seen.add(key)
  }
  return areas.map((area, index) =>
    (lists[index].length ? lists[index] : [area]).filter(isNew).map((focus) => ({ area, focus })),
  )
}

/** The first assignment of each area, then the second of each, and so on. */
function pickedEvenly(lists: PlanEntry[][], count: number): PlanEntry[] {
  const rounds: PlanEntry[][] = []
  for (const list of lists) for (const [round, entry] of list.entries()) (rounds[round] ??= []).push(entry)
  return rounds.flat().slice(0, count)
}

function filledUp(picked: PlanEntry[], count: number): PlanEntry[] {
  const secondLooks = Array.from({ length: count - picked.length }, (_, index) => {
    const { area, focus } = picked[index % picked.length]
    const lens = LENSES[Math.floor(index / picked.length) % LENSES.length]
    return { area, focus: `${focus} (second look, ${lens})` }
  })
  return [...picked, ...secondLooks]
}
