import { useEffect } from 'react'
import { modelKey, toRef } from '../../../common/models/models.ts'
import { defaultTimezone } from '../../../common/schedules/zones.ts'
import { post } from '../../api/client.ts'
import type { ComposerState } from '../../slots/composer-state.ts'
import { isUploaded } from '../../store/composer-files.ts'
import { draftOf, NO_CHAT } from '../../store/drafts.ts'
import { answeringModel } from '../../store/model-reach.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'

/** Milliseconds without a key. */
const PAUSE = 700

let pause: ReturnType<typeof setTimeout> | undefined

/** While the person types, a local model reads what the message will stand behind: at the first key, and in each pause. */
export function readAhead(composer: ComposerState): void {
  if (!pause) tell(composer)
  clearTimeout(pause)
  pause = setTimeout(() => {
    pause = undefined
    tell(composer)
  }, PAUSE)
}

/** It also reads when the person opens an empty chat, since a first "Hi" is typed too quickly for that. */
export function useReadAhead(composer: ComposerState): void {
  const { chatId } = composer
  const model = useAppStore((state) => {
    const ref = answeringModel(state, chatId)
    return ref && modelKey(ref)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: another chat or model has another beginning
  useEffect(() => {
    const look = () => tell(composer)
    // A start into the tray loads the page too, in a window that nobody has opened yet.
    if (document.hasFocus()) look()
    window.addEventListener('focus', look)
    return () => window.removeEventListener('focus', look)
  }, [chatId, model])
}

function tell({ chatId, options }: ComposerState): void {
  const state = useAppStore.getState()
  const text = draftOf(state, chatId)
  const model = answeringModel(state, chatId)
  if (model?.provider !== 'local' || isLimitedWebUser(state.web)) return
  // A file may have been taken away since the last key.
  const files = state.composerFiles[chatId ?? NO_CHAT] ?? []
  const attachmentIds = files.filter(isUploaded).map(({ id }) => id)
  const about = { toolsOn: options.toolsOn, timezone: defaultTimezone() }
  const body = { chatId, model: toRef(model), text, attachmentIds, ...about }
  post('/api/chats/read-ahead', body).catch(() => {})
}
