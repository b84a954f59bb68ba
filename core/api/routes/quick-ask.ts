import type { App } from '../../../common/app.ts'
import type { QuickAskInfo } from '../../../common/quick-ask.ts'
import { is } from '../../../common/shape.ts'
import type { Routes } from '../route.ts'

const TEXT_OR_NONE = is.orNull(is.text)

const QUESTION = {
  text: is.plain,
  screenshotId: TEXT_OR_NONE,
  screenshot_id: TEXT_OR_NONE,
  chatId: TEXT_OR_NONE,
  chat_id: TEXT_OR_NONE,
  timezone: is.text,
  owner: TEXT_OR_NONE,
}

export function registerQuickAskRoutes({ open }: Routes, app: App): void {
  const { quickAsk } = app

  open(
    'GET',
    '/api/quickask',
    ({ owner }): QuickAskInfo => ({
      settings: quickAsk.settings(owner),
      state: quickAsk.getState(owner),
      recentChats: quickAsk.recentChats(owner),
    }),
  )
  open('POST', '/api/quickask/settings', ({ body, owner }) => quickAsk.saveSettings(body, owner))
  open('POST', '/api/quickask/ask', QUESTION, ({ body, owner, who }) =>
    quickAsk.ask({
      text: body.text,
      screenshotId: body.screenshotId ?? body.screenshot_id,
      chatId: body.chatId ?? body.chat_id,
      timezone: body.timezone,
      owner: owner ?? body.owner ?? who?.user,
    }),
  )
}
