import type { App } from '../../../common/app.ts'
import { asText } from '../../../common/text.ts'
import { withTimeout } from '../../../common/time.ts'
import type { ToolArgs } from '../../../common/tools.ts'
import { openableFile } from '../../pc/openable-file.ts'
import { realPath } from '../../system/real-path.ts'

/** Milliseconds. The card does not wait for a slow drive. */
const LOOK_TIME = 1000

/** Where the path of a call led when its card was written. */
const shown = new WeakMap<ToolArgs, string>()

/**
 * For the card of a call that changes a file: a link in a folder that came from elsewhere may lead to any other file.
 * Nothing where it leads nowhere else. Looks only at this PC's own files: a member's lie on another.
 */
export async function tellLink(args: ToolArgs, ctx?: { app: App }): Promise<string | undefined> {
  if (!ctx || ctx.app.tenant || !args.path) return
  try {
    const path = await openableFile(ctx.app, asText(args.path))
    const target = await withTimeout(realPath(path), LOOK_TIME)
    shown.set(args, target)
    // Some systems keep all homes behind a link, as in /var/home/ann.
    if (!target.endsWith(path)) return `This is a link. The file that changes is ${target}.`
  } catch {}
}

/** The link may have been changed since the person has read the card. */
export function assertShownTarget(args: ToolArgs, target: string): void {
  if (target !== (shown.get(args) ?? target))
    throw new Error(`${args.path} leads to another file now than the person was told. Nothing was changed.`)
}
