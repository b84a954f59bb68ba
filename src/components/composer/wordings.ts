import { useUiText } from '../../i18n/language.ts'
import type { Wording } from '../../slots/composer.ts'
import { NO_CHAT } from '../../store/drafts.ts'
import { answeringModel, lacksSight, lacksTools } from '../../store/model-reach.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import { modelLabel } from '../widgets/format.ts'
import { useComposer } from './state.ts'

/** Between the parts of a hint; those without room are left out. */
export const SEPARATOR = ' · '

/** The words of the first entry that applies. */
export function useWording(table: readonly Wording[]): string {
  const composer = useComposer()
  const t = useUiText()
  return useAppStore((state) => table.map((wording) => wording(composer, state, t)).find(Boolean) || '')
}

export const waitingHint: Wording = ({ flags }) =>
  flags.waitsForFiles && 'Goes out as soon as its files have been read · Change the text to keep it here'

export const languageHint: Wording = ({ chatId }, { paneChats, settings }, t) => {
  const language = chatId && paneChats[chatId]?.language
  const isOwn = language && language !== 'auto' && language !== settings?.replyLanguage
  return isOwn && `${t('repliesIn')} ${language}`
}

export const queueHint: Wording = ({ isAnswering }) =>
  isAnswering &&
  'Messages you send now wait in line and go out when this answer finishes · Stop sends them now'

/** Asked about a picture that it never got, a model makes one up. */
export const unseenPictureHint: Wording = ({ chatId }, state) =>
  state.composerFiles[chatId ?? NO_CHAT]?.some(({ kind }) => kind === 'image') &&
  lacksSight(state, chatId) &&
  [
    `${modelLabel(answeringModel(state, chatId), state.models)} cannot see pictures`,
    'Choose a model marked Vision',
  ].join(SEPARATOR)

export const noToolsHint: Wording = ({ chatId }, state) =>
  lacksTools(state, chatId) &&
  [
    `${modelLabel(answeringModel(state, chatId), state.models)} works without tools`,
    'It answers, but cannot search the web, open files or run anything',
  ].join(SEPARATOR)

/** What also those must hear who do not see the line. */
export const warnings: readonly Wording[] = [unseenPictureHint, noToolsHint]

export const keysHint: Wording = (_composer, { settings, web }) =>
  [
    settings?.sendOnEnter === false
      ? 'Enter new line · The Send button sends'
      : 'Enter sends · Shift+Enter new line',
    'Risky actions ask first',
    ...(isLimitedWebUser(web) ? [] : ['Web tools run on this PC']),
  ].join(SEPARATOR)

export const queuePlaceholder: Wording = ({ isAnswering }) => isAnswering && 'Type your next message (queued)'
