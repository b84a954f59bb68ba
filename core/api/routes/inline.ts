import type { App } from '../../../common/app.ts'
import { StatusError } from '../../../common/errors.ts'
import { INLINE_ACTIONS } from '../../../common/inline.ts'
import { MODEL_REF } from '../../../common/models/shapes.ts'
import { is } from '../../../common/shape.ts'
import type { Routes } from '../route.ts'

const START = {
  id: is.id,
  text: is.text,
  action: is.required(is.oneOf(...INLINE_ACTIONS)),
  question: is.text,
  sourceApp: is.text,
  chatId: is.orNull(is.text),
  private: is.flag,
  model: MODEL_REF,
}

export function registerInlineRoutes({ open }: Routes, app: App): void {
  const { inline, bridge } = app

  open('POST', '/api/inline/start', START, ({ body, who }) => inline.start(body, who?.user))
  open('GET', '/api/inline/:id', ({ params, who }) => inline.get(params.id, who?.user))
  open('POST', '/api/inline/:id/stop', ({ params, who }) => ({ stopped: inline.stop(params.id, who?.user) }))

  open('POST', '/api/inline/restore-clipboard', { text: is.required(is.text) }, async ({ body, who }) => {
    // A web user sits at another computer, whose clipboard is not this one.
    if (who)
      throw new StatusError(403, 'The browser did not allow copying. Select the text and copy it yourself.')
    await bridge.clipboardWrite(body.text)
    return { ok: true }
  })
}
