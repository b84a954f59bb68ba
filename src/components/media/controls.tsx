/** What the message box has for photos and videos: the Media button, and Direct to media. */
import { Image } from 'lucide-react'
import { post } from '../../api/client.ts'
import { WINDOW_EVENTS } from '../../constants.ts'
import { useUiText } from '../../i18n/language.ts'
import type { WayOfSending, Wording } from '../../slots/composer.ts'
import type { ComposerState } from '../../slots/composer-state.ts'
import { waitsForNetwork } from '../../store/outbox.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import type { AppState } from '../../store/state.ts'
import { useAppStore } from '../../store/store.ts'
import { ToolButton } from '../composer/controls/ToolButton.tsx'
import { useComposer } from '../composer/state.ts'
import { useShortcut } from '../widgets/use-shortcut.ts'
import { useWindowEvent } from '../widgets/window-events.ts'

const useIsHost = () => useAppStore((state) => !isLimitedWebUser(state.web))

export const MediaButton = () => (useIsHost() ? <MediaToggle /> : null)

function MediaToggle() {
  const { flags, setFlags, isFocused } = useComposer()
  const keys = useShortcut('toggle-media')
  const t = useUiText()
  const toggle = () => setFlags({ mediaOpen: !flags.mediaOpen })
  useWindowEvent(WINDOW_EVENTS.toggleMedia, () => isFocused && toggle())
  return (
    <ToolButton
      icon={Image}
      label={t('media')}
      title={`Media settings (${keys})`}
      aria-pressed={!!flags.mediaOpen}
      onClick={toggle}
    />
  )
}

const isDirect = ({ options, isPrivate }: Pick<ComposerState, 'options' | 'isPrivate'>, { web }: AppState) =>
  !!options.direct && !isPrivate && !isLimitedWebUser(web)

export function DirectChoice() {
  const { options, setOptions, isPrivate } = useComposer()
  if (!useIsHost()) return null
  return (
    <label
      className="composer-tool"
      title={
        isPrivate
          ? 'Direct to media is off in a private chat.'
          : 'Send skips Crouton: the media PC makes what you type, using the Media settings. Text only.'
      }
    >
      <input
        type="checkbox"
        aria-label="Direct to media"
        checked={!!options.direct && !isPrivate}
        disabled={isPrivate}
        onChange={(event) => setOptions({ direct: event.target.checked })}
      />
      <span>
        Direct<span className="composer-if-room"> to media</span>
      </span>
    </label>
  )
}

export const directHint: Wording = (composer, state) =>
  isDirect(composer, state) &&
  'Direct to media is on: the media PC makes what you type, nothing goes to Crouton · Text only'

export const directPlaceholder: Wording = (composer, state) =>
  isDirect(composer, state) && 'Describe the photo or video'

export const toMediaPc: WayOfSending = {
  takes: isDirect,
  send: ({ chatId, text, attachmentIds }) => post('/api/media/direct', { chatId, text, attachmentIds }),
}

/** Stands before the outbox, which would hand the words to the chat's model once the network is back. */
export const toMediaPcOffline: WayOfSending = {
  ...toMediaPc,
  takes: (message, state) => isDirect(message, state) && waitsForNetwork(state, message.chatId),
}
