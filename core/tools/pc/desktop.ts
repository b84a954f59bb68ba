import { existsSync } from 'node:fs'
import { truncate } from '../../../common/text.ts'
import type { ToolDefinition } from '../../../common/tools.ts'
import { openableFile } from '../../pc/openable-file.ts'
import { startProgram } from '../../pc/programs.ts'
import { isOwnAddress } from '../../system/own-address.ts'
import { IS_WIN } from '../../system/platform.ts'
import { textArgument } from '../arguments.ts'

const MAX_CLIPBOARD = 50_000
const CLIPBOARD = IS_WIN ? 'Windows clipboard' : 'clipboard'

/** `C:\Users` is a path, `C:/Users` an address. */
const isAddress = (target: string) => /^[a-z][a-z\d+.-]*:/i.test(target) && !/^[a-z]:\\/i.test(target)

/** "Chromium" and "text editor" may be programs, "~/notes.txt" is none. */
const NAME_ALONE = /^[^/\\~]+$/

const opening = ({ target }: Record<string, unknown>) => `Open ${target ?? ''}`

export const openTargetTool: ToolDefinition = {
  name: 'open_target',
  category: 'pc',
  risk: 'write',
  description:
    'Open a URL in the default browser, or open a file/folder/app on this PC with its default program.',
  parameters: {
    type: 'object',
    properties: {
      target: { type: 'string', description: 'URL, file path, folder path, or the name of a program' },
    },
    required: ['target'],
  },
  label: opening,
  summary: opening,

  async run(args, { app }) {
    const target = textArgument(args, 'target')
    if (!isAddress(target)) {
      const path = await openableFile(app, target)
      const isProgram = NAME_ALONE.test(target) && !existsSync(path)
      const started = isProgram && (await startProgram(target.trim()))
      if (started) return `Started ${started}`
      const refusal = await app.bridge.openPath(path)
      if (refusal) throw new Error(isProgram ? `${refusal} No program is called so either.` : refusal)
    } else {
      if (isOwnAddress(app, target)) throw new Error('The pages of Brennic AI open only in its own window.')
      await app.bridge.openExternal(target)
    }
    return `Opened ${target}`
  },
}

export const clipboardReadTool: ToolDefinition = {
  name: 'clipboard_read',
  category: 'pc',
  risk: 'screen',
  description: `Read the text currently on the ${CLIPBOARD}.`,
  parameters: { type: 'object', properties: {} },
  label: () => 'Read clipboard',
  summary: () => 'Read the clipboard text',

  async run(_, { app }) {
    const text = await app.bridge.clipboardRead()
    return text ? `Clipboard:\n${truncate(text, MAX_CLIPBOARD)}` : '(clipboard has no text)'
  },
}

export const clipboardWriteTool: ToolDefinition = {
  name: 'clipboard_write',
  category: 'pc',
  risk: 'read',
  keepsOrder: true,
  description: `Put text on the ${CLIPBOARD} so the user can say "paste" anywhere.`,
  parameters: { type: 'object', properties: { text: { type: 'string' } }, required: ['text'] },
  label: () => 'Copy to clipboard',

  async run(args, { app }) {
    const text = textArgument(args, 'text')
    await app.bridge.clipboardWrite(text)
    return `Copied ${text.length} characters to the clipboard.`
  },
}
