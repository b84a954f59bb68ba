/** How things leave the gallery for a chat. */
import type { GenerationItem } from '../../../common/gallery/generations.ts'
import type { GalleryUse } from '../../../common/gallery/items.ts'
import { toModelRef } from '../../../common/models/model-ref.ts'
import { numberedSteps } from '../../../common/playbooks/playbook.ts'
import { post } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { focusMessageBox } from '../widgets/focus-message-box.ts'

const store = useAppStore.getState

function leave(said?: string): void {
  store().setUi({ right: null })
  if (said) store().toast(said, 'ok')
  focusMessageBox()
}

export function putInComposer(text: string, said: string): void {
  store().setPendingComposerText(text)
  leave(said)
}

/** A persona starts a chat; a playbook, and a prompt without blanks, go into the message box. */
export async function apply(use: GalleryUse): Promise<void> {
  const { title } = use.item
  if (use.kind === 'prompt') return putInComposer(use.text, 'Prompt put in the composer')
  if (use.kind === 'playbook') {
    await store()
      .ensureChat()
      .catch(() => {})
    const text = `Playbook: ${title}\nSteps:\n${numberedSteps(use.steps).join('\n')}\n\n`
    return putInComposer(text, `Playbook "${title}" is in the composer`)
  }
  const model = toModelRef(use.model, store().currentModel() ?? store().settings!.chatModel)
  await store().openChat(post('/api/chats', { model, personaId: use.personaId }).then(({ id }) => id))
  leave(`Started a chat as ${title}`)
}

export async function openItsChat({ chatId }: GenerationItem): Promise<void> {
  await store().openChat(chatId)
  leave()
}

export async function attach({ fileId }: GenerationItem): Promise<void> {
  store().setPendingAttachments([await post(`/api/gallery/${fileId}/reuse`)])
  leave('Attached. Write a message and press Send.')
}

export async function makeAnother({ prompt, kind }: GenerationItem): Promise<void> {
  const body = { chatId: await store().ensureChat(), text: prompt, kind }
  await post('/api/media/direct', body)
  store().toast('Making another like this. It will appear in the chat.', 'ok')
}
