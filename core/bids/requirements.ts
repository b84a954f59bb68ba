/** From the tender's documents to its numbered requirements. */
import { isRecord } from '../../common/records.ts'
import { asText } from '../../common/text.ts'
import { listIn } from '../models/read-reply.ts'
import { packContext } from '../studies/files.ts'
import { readAttachmentText } from '../uploads/uploads.ts'
import { callModel } from './calls.ts'
import { windowOf } from './clauses.ts'
import { extractionRequest } from './requests.ts'
import {
  type BidRequirement,
  type Bids,
  DEFAULT_NAME,
  type Extraction,
  type LiveBid,
  type Source,
} from './run.ts'

/** Characters for one extraction call, and its share of the model's window: the list may grow as long as the text. */
const CHUNK = 80_000
const CHUNK_SHARE = 0.4
/** Characters that are not halved any more, and how much "half" is: with the lines kept whole, the rest is one piece. */
const SHORTEST = 2000
const HALF = 0.55
const INGESTING = 'ingesting RFP and plans'

export async function ingest(runs: Bids, run: LiveBid): Promise<void> {
  const { store } = runs.app
  const { cp } = run
  runs.enter(run, INGESTING)
  await packContext(runs, run, DEFAULT_NAME, INGESTING)
  const texts: Source[] = []
  const unread = cp.packed?.files === 0 ? [...run.contextPaths] : []
  for (const id of [...(cp.attachments ?? []).map(({ id }) => id), ...run.attachmentIds]) {
    const name = store.fileMeta(id)?.name
    const text = await readAttachmentText(store, id)
    if (text?.trim()) texts.push({ label: name ?? id, text })
    else if (name) {
      texts.push({ label: name, text: `[Attached ${name}: binary, no extractable text]` })
      unread.push(name)
    }
  }
  if (!texts.length)
    throw new Error('No readable RFP/spec text was attached. Attach the RFP (PDF, DOCX or text) first.')
  Object.assign(cp, { texts, unread })
}

export async function extractRequirements(runs: Bids, run: LiveBid): Promise<void> {
  const { cp } = run
  runs.enter(run, 'extracting requirements')
  const byText = new Map<string, BidRequirement>()
  const unread = new Set(cp.unread)
  const window = await windowOf(runs, run)
  for (const [source, { label, text }] of cp.texts!.entries()) {
    const share = (window.size * CHUNK_SHARE) / window.count(text)
    const length = Math.min(CHUNK, Math.ceil(text.length * share))
    const parts = partsOf(text, length)
    for (const [part, text] of parts.entries()) {
      // With the length, since another model may read the text in larger parts.
      const lists = await listsIn(runs, run, { label, text }, `${source} ${length} ${part}`)
      if (lists.includes(null))
        unread.add(parts.length > 1 ? `${label} (part ${part + 1} of ${parts.length})` : label)
      for (const requirement of lists.flatMap((list) => list ?? [])) {
        const key = requirement.text.toLowerCase()
        if (!byText.has(key)) byText.set(key, { id: `R${byText.size + 1}`, ...requirement })
      }
    }
  }
  if (!byText.size) {
    const isListed = Object.values(cp.extracted ?? {}).some(Boolean)
    throw new Error(
      isListed
        ? 'No requirements could be extracted from the attached RFP. Try a clearer PDF/DOCX or text file.'
        : 'No model could list the requirements of the attached RFP. Try a larger model.',
    )
  }
  Object.assign(cp, { requirements: [...byText.values()], unread: [...unread] })
  delete cp.extracted
}

/**
 * What one part of a source asks for, and null for each piece of it that no model could read. A list that has no room
 * in a reply is asked for in halves: a clause of ten words takes a record of thirty.
 */
async function listsIn(
  runs: Bids,
  run: LiveBid,
  source: Source,
  place: string,
): Promise<(Extraction | null)[]> {
  const extracted = (run.cp.extracted ??= {})
  const isHalved = Object.keys(extracted).some((key) => key.startsWith(`${place}.`))
  if (extracted[place] === undefined && !isHalved) {
    const isTooLong = (reply: string) => source.text.length >= SHORTEST && isCutList(reply)
    const isUsable = (reply: string) => parseExtraction(reply) || isTooLong(reply)
    const reply = await callModel(runs, run, extractionRequest(source), isUsable)
    const list = parseExtraction(reply)
    if (list || !isTooLong(reply)) {
      extracted[place] = list ?? null
      runs.save(run)
    }
  }
  if (extracted[place] !== undefined) return [extracted[place]]
  const lists: (Extraction | null)[] = []
  for (const [half, text] of partsOf(source.text, Math.ceil(source.text.length * HALF)).entries())
    lists.push(...(await listsIn(runs, run, { ...source, text }, `${place}.${half}`)))
  return lists
}

/** Cut between lines where it can be: neither half of a requirement is one. */
function partsOf(text: string, length: number): string[] {
  if (text.length <= length) return [text]
  const end = text.lastIndexOf('\n', length - 1) + 1
  const at = end > length / 2 ? end : length
  return [text.slice(0, at), ...partsOf(text.slice(at), length)]
}

/** Of a reply that holds no whole list. */
const isCutList = (reply: string) => /^[^[]*\[\s*\{/.test(reply)

/** Without ids, since every call counts from R1. Nothing when the reply holds no list. */
export function parseExtraction(reply: string): Extraction | undefined {
  const list = listIn(reply, 'requirements') ?? listIn(reply, 'items')
  return list?.filter(isRecord).flatMap(requirementOf)
}

function requirementOf(entry: Record<string, unknown>) {
  const text = asText(entry.text || entry.requirement || entry.clause).trim()
  if (!text) return []
  const isFlagged = entry.must_have === true || entry.mustHave === true
  const type = asText(entry.type) || (isFlagged ? 'must_have' : 'info')
  return {
    section: asText(entry.section || entry.source) || 'RFP',
    text,
    type,
    deadline: asText(entry.deadline).trim(),
    must_have: isFlagged || /must/i.test(type),
  }
}
