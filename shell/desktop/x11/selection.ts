import type { XEvent } from 'x11'
import { withTimeout } from '../../../common/time.ts'
import { answer, eventMask, type XServer } from './server.ts'

/** A program that hangs does not answer for what is selected in it. */
const PATIENCE = 1000
/** In 32-bit words: a megabyte. */
const LONGEST = 262_144
const ANY_TYPE = 0
const NOW = 0
const NEW_VALUE = 0

const ENCODINGS = { UTF8_STRING: 'utf8', STRING: 'latin1' } as const

/** The text that is selected in whichever program; of a very long one the beginning. */
export async function xSelection(server: XServer): Promise<string> {
  const { X, root } = server
  // The other program puts the text on a window of ours.
  const inbox = X.AllocID()
  X.CreateWindow(inbox, root, 0, 0, 1, 1, 0, 0, 0, 0, {
    overrideRedirect: true,
    eventMask: eventMask.PropertyChange,
  })
  try {
    for (const [format, encoding] of Object.entries(ENCODINGS)) {
      const bytes = await convert(server, inbox, format)
      if (bytes) return bytes.toString(encoding)
    }
  } catch {
  } finally {
    X.DestroyWindow(inbox)
  }
  return ''
}

/** Nothing when nothing is selected, or when it cannot be had in this format. */
async function convert(server: XServer, inbox: number, format: string): Promise<Buffer | undefined> {
  const { X } = server
  const [primary, target, inPieces] = await server.atoms(['PRIMARY', format, 'INCR'])
  const read = () =>
    answer<{ type: number; data: Buffer }>((done) =>
      X.GetProperty(0, inbox, primary, ANY_TYPE, 0, LONGEST, done),
    )

  X.ConvertSelection(inbox, primary, target, primary, NOW)
  const { property } = await next(
    server,
    ({ name, requestor }) => name === 'SelectionNotify' && requestor === inbox,
  )
  if (!property) return
  const { type, data } = await read()
  if (type !== inPieces) return data

  // Each piece comes when the one before is taken away. The other program serves nobody else until the last.
  const pieces: Buffer[] = []
  for (let length = 0; ; ) {
    X.DeleteProperty(inbox, primary)
    await next(
      server,
      ({ name, wid, state }) => name === 'PropertyNotify' && wid === inbox && state === NEW_VALUE,
    )
    const piece = (await read()).data
    if (!piece.length) return Buffer.concat(pieces)
    if (length < LONGEST * 4) pieces.push(piece)
    length += piece.length
  }
}

function next(server: XServer, fits: (event: XEvent) => boolean): Promise<XEvent> {
  const { promise, resolve } = Promise.withResolvers<XEvent>()
  const stop = server.watch((event) => fits(event) && resolve(event))
  return withTimeout(promise, PATIENCE).finally(stop)
}
