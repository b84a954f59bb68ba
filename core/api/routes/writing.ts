import type { App } from '../../../common/app.ts'
import { is } from '../../../common/shape.ts'
import { asText, paragraphs } from '../../../common/text.ts'
import { polishText } from '../../writing/polish.ts'
import { normalizePresets } from '../../writing/prompt.ts'
import type { Routes } from '../route.ts'

const REWRITE = {
  text: is.plain,
  selection: is.plain,
  presets: is.anything,
  custom: is.plain,
  projectId: is.plain,
}

export function registerWritingRoutes({ open }: Routes, app: App): void {
  open('POST', '/api/writing/rewrite', REWRITE, ({ body, who, owner }) => {
    const project = app.projects.getVisible(asText(body.projectId), who)
    const projectInstructions = paragraphs(project?.instructions, project?.knowledge)
    const wish = normalizePresets(body.presets, body.custom)
    return polishText(app, asText(body.text ?? body.selection), wish, { projectInstructions, owner })
  })
}
