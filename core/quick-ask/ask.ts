import type { App } from '../../common/app.ts'
import { errorText, StatusError } from '../../common/errors.ts'
import { isId } from '../../common/ids.ts'
import { memberIn, type Owned } from '../../common/owners.ts'
import { type QuickQuestion, type QuickScreenshot, SCREENSHOT_NAME } from '../../common/quick-ask.ts'
import { asText } from '../../common/text.ts'
import { saveUpload } from '../uploads/uploads.ts'
import type { QuickAskManager } from './quick-ask-manager.ts'
import { writeSettings } from './settings.ts'

const MAX_QUESTION = 8000

export function ask(manager: QuickAskManager, question: QuickQuestion): { chatId: string; ok: true } {
  const { app } = manager
  const { store } = app
  const { screenshotId, chatId, timezone, owner } = question
  // What nobody owns on the host is at hand for whoever may reach the host.
  const isAtHand = (record?: Owned) =>
    !!record && (!owner || record.owner === owner || (!record.owner && !app.tenant))

  const text = asText(question.text).trim().slice(0, MAX_QUESTION)
  if (!text) throw new StatusError(400, 'Type a question first.')
  if (screenshotId && !(isId(screenshotId) && isAtHand(store.fileMeta(screenshotId))))
    throw new StatusError(400, 'That screenshot is no longer available.')
  const named = isId(chatId) ? store.getChat(chatId) : undefined
  const chat = named && isAtHand(named) ? named : store.createChat(store.settings.chatModel, owner)

  manager.lastError = null
  manager.announce('streaming')
  try {
    remember(manager, chat.private ? undefined : chat.id, memberIn(app, owner))
    const attachmentIds = screenshotId ? [screenshotId] : []
    app.chats.send(chat.id, { text, attachmentIds, timezone, toolsOn: true })
  } catch (error) {
    manager.lastError = errorText(error)
    manager.announce('error')
    throw error
  }
  manager.announce('open')
  return { chatId: chat.id, ok: true }
}

function remember(manager: QuickAskManager, lastChatId: string | undefined, member?: string): void {
  const recentChatIds = [...new Set([lastChatId, ...manager.settings(member).recentChatIds])]
  writeSettings(manager, { lastDraft: '', ...(lastChatId && { lastChatId, recentChatIds }) }, member)
}

export async function capture({ screen, store }: App): Promise<QuickScreenshot> {
  const [first] = await screen.capture()
  if (!first?.data) throw new Error('Could not take a screenshot.')
  const file = await saveUpload(store, SCREENSHOT_NAME, first.mime, Buffer.from(first.data, 'base64'))
  return { screenshotId: file.id, file }
}
