import type { App } from '../../common/app.ts'
import { isId } from '../../common/ids.ts'
import type { CallerContext } from '../../common/tools.ts'
import { getCompactionSettings } from '../context/compaction-settings.ts'
import { partsOf, resultFiles } from '../store/results.ts'
import { breather } from '../system/breather.ts'

const PREVIEW = 1500

/** A long tool result that lies in a file of its own. */
interface Spilled {
  file: string
  preview: string
  fullLength: number
}

/** Keeps a long tool result whole outside its step; nothing when it is short enough to stay there. */
export async function spillToolResult(
  app: App,
  toolCallId: string,
  text: string,
  ctx: CallerContext,
): Promise<Spilled | undefined> {
  if (text.length <= getCompactionSettings(app).spillThreshold) return
  const isPrivate = app.store.leavesNoTrace(ctx.chatId)
  const file = await app.store.saveResult(toolCallId, text, isPrivate)
  return { file, preview: text.slice(0, PREVIEW), fullLength: text.length }
}

/** What the step keeps, and later turns read, in place of the whole text. */
export function spilledText({ file, preview, fullLength }: Spilled): string {
  const id = file.replace(/\.txt$/, '')
  return `${preview}\n\n[Full result spilled to tool-results/${file} (${fullLength} chars). Use recall_tool_result with id "${id}" to read it.]`
}

/** The whole text of a long result. `id` is a call's id or a file name; fails with a sentence for the model. */
export async function readSpilledResult(app: App, id: unknown, ctx: CallerContext): Promise<string> {
  const name = String(id ?? '')
    .trim()
    .replace(/\.txt$/, '')
    .replace(/[^\w-]/g, '_')
  if (!name) throw new Error('recall_tool_result needs an id')
  const file = `${name}.txt`
  const text = isId(name) ? await app.store.readResult(file) : undefined
  if (text === undefined || !(await ownsSpilled(app, file, ctx))) throw new Error('No such tool result')
  return text
}

/** A member of an organisation may read only what a step of their own chats and agents names. */
async function ownsSpilled(app: App, file: string, ctx: CallerContext): Promise<boolean> {
  const owner = app.approvals.ownerOf(ctx)
  if (!app.tenant || !owner) return true
  const { store } = app
  const breathe = breather()
  for (const agent of app.agents.list()) {
    if (agent.owner === owner && resultFiles(agent.parts).includes(file)) return true
    await breathe()
  }

  // Nearly always it is the asking chat's own, and no other has to be read.
  const chats = [...store.privateChats.values(), ...store.index.values()]
    .filter((chat) => chat.owner === owner)
    .sort((a, b) => Number(b.id === ctx.chatId) - Number(a.id === ctx.chatId))
  for (const { id } of chats) {
    const chat = store.getChat(id)
    if (chat && resultFiles(partsOf(chat)).includes(file)) return true
    await breathe()
  }
  return false
}
