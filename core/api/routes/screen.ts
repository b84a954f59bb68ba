import type { App } from '../../../common/app.ts'
import { StatusError } from '../../../common/errors.ts'
import { is } from '../../../common/shape.ts'
import { captureScreenToFile } from '../../screen/capture.ts'
import { understandScreen } from '../../screen/understand.ts'
import type { Routes } from '../route.ts'

const CAPTURE = {
  tool: 'screenshot_screen',
  risk: 'screen',
  summary: 'Capture every display and save the screenshots as chat attachments?',
} as const

export function registerScreenRoutes({ host }: Routes, app: App): void {
  const { approvals } = app

  host(
    'POST',
    '/api/screen/capture',
    { private: is.flag, chatId: is.orNull(is.text) },
    async ({ body, who }) => {
      app.screen.assertScreen()
      const via = 'the Capture screen button'
      const ctx = { chatId: null, agentName: 'Capture screen', via, owner: who?.user }
      const asks = approvals.needed(CAPTURE.tool, CAPTURE.risk, ctx)
      if (asks && (await approvals.request({ ...CAPTURE, ctx })) === 'deny')
        throw new StatusError(403, 'Denied by the user')
      const files = await captureScreenToFile(app, body.private)
      for (const { id } of files) if (body.chatId) app.store.attachToPrivateChat(id, body.chatId)
      app.events.emit('screen.captured', { files })
      return { files }
    },
  )

  host('POST', '/api/screen/understand', { fileId: is.text, id: is.text, prompt: is.text }, ({ body }) =>
    understandScreen(app, { fileId: body.fileId ?? body.id ?? '', prompt: body.prompt }),
  )
}
