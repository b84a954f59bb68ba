/** A model writes the testers that nobody has described. */
import type { App } from '../../common/app.ts'
import { isRecord } from '../../common/records.ts'
import { lines } from '../../common/text.ts'
import { callLadder } from '../models/ladder.ts'
import { parseJsonLoose } from '../models/read-reply.ts'
import { assertNotStopped } from '../studies/run.ts'
import { cleanPersonas, completeGroup, type DraftPersona, usesVoice } from './personas.ts'
import { type FocusGroupPersona, type FocusGroupRun, KIND, type LiveFocusGroup } from './run.ts'

const BATCH_SIZE = 25
const MAX_TOKENS = 24_000
/** From this size on, a batch has room for more needs than the voice user's. */
const ROOMY = 5

interface Batch {
  /** Counted from 1. */
  number: number
  of: number
  size: number
}

export async function planPersonas(app: App, run: LiveFocusGroup): Promise<FocusGroupPersona[]> {
  const given = cleanPersonas(run.personasIn).slice(0, run.count)
  const batches = batchesOf(run.count - given.length)
  const written = await Promise.all(batches.map((batch) => writeBatch(app, run, given, batch)))
  assertNotStopped(run)
  const drafts = [...given]
  const known = new Set(given.map(({ persona }) => persona.toLowerCase()))
  for (const draft of written.flat()) {
    const who = draft.persona.toLowerCase()
    if (!known.has(who)) drafts.push(draft)
    known.add(who)
  }
  return completeGroup(run, drafts)
}

function batchesOf(missing: number): Batch[] {
  const of = Math.ceil(missing / BATCH_SIZE)
  return Array.from({ length: of }, (_, before) => ({
    number: before + 1,
    of,
    size: Math.min(BATCH_SIZE, missing - before * BATCH_SIZE),
  }))
}

/** Nobody, when no model answers. */
async function writeBatch(app: App, run: LiveFocusGroup, given: DraftPersona[], batch: Batch) {
  const reply = await callLadder(app, run, {
    prompt: plannerPrompt(run, given, batch),
    kind: KIND,
    maxTokens: MAX_TOKENS,
    reasoningEffort: 'medium',
    read: parseJsonLoose,
  }).catch(() => [])
  const listed = isRecord(reply) ? (reply.testers ?? reply.personas) : reply
  return Array.isArray(listed) ? cleanPersonas(listed).slice(0, batch.size) : []
}

function plannerPrompt(run: FocusGroupRun, given: DraftPersona[], { number, of, size }: Batch): string {
  const { url, target, audience, goal, tasksIn, logins } = run
  const loginRoles = logins.map(({ role }) => role).join(', ')
  return lines(
    `Write ${size} distinct focus-group testers for this ${url ? 'web app' : 'product, document or idea'}.`,
    `Target: ${url || target}`,
    audience && `Audience: ${audience}`,
    goal && `What the focus group should find out: ${goal}`,
    given.length > 0 &&
      `These testers already exist, and yours must differ from them: ${given.map(({ role }) => role).join('; ')}`,
    of > 1 &&
      `This is batch ${number} of ${of}. The other batches write the rest, so vary names, ages and roles widely.`,
    'Each tester is a realistic person from the audience, given as a role and a persona line: first name, age, education, years in the job, skill with software (low to expert), device (phone or laptop) and any accessibility needs. Make the group diverse: roles, ages from 18 to 70, education and experience, software skill from low to expert, about a third on phones, and some accessibility needs.',
    number === 1 &&
      !given.some(usesVoice) &&
      'Include one voice-only user, who works the computer by voice alone, saying the visible names of buttons and links.',
    number === 1 &&
      size >= ROOMY &&
      'Include also a low-vision keyboard-only user and someone who reads English as a second language.',
    tasksIn.length
      ? `Spread these tasks across the testers, each getting the ones that fit the role, reworded for them: ${tasksIn.join(' | ')}`
      : 'Give each tester 2 to 4 concrete things to try that the role would really do.',
    loginRoles &&
      `There are test logins for these roles: ${loginRoles}. Give each tester the fitting one as "login".`,
    `Reply with only a JSON array of ${size} objects: {"role": "3 to 6 words", "persona": "one or two sentences", "device": "phone" or "laptop", "tasks": "what to try, one to three sentences"${loginRoles && ', "login": "one of the roles"'}}`,
  )
}
