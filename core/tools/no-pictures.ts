/** A document made here holds no pictures and charts. A model that writes them anyway would tell that they are there. */
import { itemsOf, recordOf } from '../../common/records.ts'
import { cutEnd } from '../../common/text.ts'
import type { ToolContext } from '../../common/tools.ts'
import { attachedId } from './attached-file.ts'

const PICTURE_SHOWN = 60
const PICTURE = /!\[[^\]"]*\]\(([^)"]*)\)/g

/** "![Fox](f_…)" would stand in the file as these words. */
export function refusePictures(content: unknown, ctx: ToolContext): void {
  // One that is there already may be looked for, to take it out.
  const written = JSON.stringify(content ?? '', (key, value) => (key === 'find' ? undefined : value))
  for (const [picture, source] of written.matchAll(PICTURE)) {
    if (/^(?:f_|https?:|data:)/.test(source) || attachedId(source, ctx) !== source)
      throw new Error(
        `No picture can be put into a document here. Leave ${cutEnd(picture, PICTURE_SHOWN)} out, and tell the user to add it in an Office program.`,
      )
  }
}

const DRAWN = /^(?:chart|image|picture)s?$/i

/** A sheet or slide would come without it, and be told as if it had one. */
export function refuseCharts(spec: unknown): void {
  const fields = recordOf(spec)
  const parts = { ...fields, ...recordOf(fields.doc) }
  const places = [parts, ...[parts.sheets, parts.slides, parts.sections].flatMap(itemsOf)]
  for (const place of places) {
    const isDrawn = ([name, value]: [string, unknown]) => DRAWN.test(name) && [value].flat().some(Boolean)
    const [drawn] = Object.entries(recordOf(place)).find(isDrawn) ?? []
    if (drawn)
      throw new Error(
        `A document made here has no ${drawn}. Leave "${drawn}" out, and tell the user to add that in an Office program.`,
      )
  }
}
