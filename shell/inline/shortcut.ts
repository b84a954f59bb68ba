import { INLINE_DEFAULT_SHORTCUT, inlineShortcutOf } from '../../common/inline.ts'
import { NO_KEYS_ON_MAC } from '../../core/system/mac-permission.ts'
import { IS_MAC } from '../../core/system/platform.ts'
import type { Desktop } from '../desktop/desktop.ts'
import type { Shell } from '../shell.ts'
import { InlinePopup } from './popup.ts'

const MODIFIER = 'CommandOrControl|CmdOrCtrl|Command|Cmd|Control|Ctrl|Alt|Option|Shift|Super|Meta'
const KEY =
  '[A-Z0-9]|F[1-9]|F1[0-2]|Space|Tab|Escape|Esc|Backspace|Delete|Del|Insert|Home|End|PageUp|PageDown|Up|Down|Left|Right'
const VALID = new RegExp(`^(${MODIFIER})(\\+(${MODIFIER}|${KEY}))+$`, 'i')

/** The setting is read once: another shortcut holds from the next start on. */
export async function wireInline(shell: Shell): Promise<void> {
  const { desktop, core } = shell
  const shortcut = inlineShortcutOf(core!.store.settings.inline)
  if (!shortcut || !desktop.openWindow || !desktop.bindShortcut) return
  const popup = new InlinePopup(shell)
  await registerInlineShortcut(desktop, shortcut, popup.trigger)
  shell.inline = popup
}

/** Fails with the reason. A combination that the program uses already keeps what it does. */
export async function registerInlineShortcut(
  desktop: Pick<Desktop, 'bindShortcut' | 'holdsShortcut'>,
  shortcut: string,
  pressed: () => void,
): Promise<void> {
  if (!VALID.test(shortcut))
    throw new Error(
      `Shortcut "${shortcut}" is not valid. Use something like ${INLINE_DEFAULT_SHORTCUT}, or Off.`,
    )
  if (desktop.holdsShortcut(shortcut) || (await desktop.bindShortcut?.(shortcut, pressed))) return
  throw new Error(IS_MAC ? `${NO_KEYS_ON_MAC}.` : `Shortcut "${shortcut}" is already in use by another app.`)
}
