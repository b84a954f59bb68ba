import type { ScreenSelection } from '../../../common/inline.ts'
import { sleep } from '../../../common/time.ts'
import type { SelectionInFront } from '../desktop.ts'
import { answer, eventMask, type XServer } from './server.ts'

/** A program that hangs does not answer for what is selected in it. */
const PATIENCE = 1000
/** Bytes of a selected text. */
const LONGEST = 2 ** 20
const WORD = 4
const ANY_TYPE = 0
const NOW = 0
const NEW_VALUE = 0

const ENCODINGS = { UTF8_STRING: 'utf8', STRING: 'latin1' } as const

/** By this name Chromium, and all that is built on it, owns what is selected. */
const CHROMIUM = 'Chromium clipboard'
const ONE_WORD = /^\S+$/
/** Sites ask for a digit in a password, also in one of several words. */
const FEW_WORDS_WITH_DIGIT = /^(?=.*\d)\S+( \S+){1,4}$/
const ADDRESS = /^(https?:\/\/|www\.|[^@]+@[^@]+\.\p{L}+$)/iu

/** Wayland hands a selection over when one of our windows gets the keyboard, a moment later. */
const HAND_OVER = 500
const STEP = 20

/** The text that is selected in the program in front; of a very long one the beginning. */
export async function xSelection(server: XServer): Promise<SelectionInFront> {
  const owner = await ownerInFront(server).catch(() => 0)
  if (!owner)
    return { text: '', later: (await server.isWaylandInFront()) ? () => handedOver(server) : undefined }
  const text = await readSelection(server)
  const isChromium = String(await server.readBytes(owner, 'WM_NAME').catch(() => '')) === CHROMIUM
  return { text, mayBePassword: isChromium && mayBePassword(text.trim()) }
}

/** Chromium gives away what is selected in a password field, and does not tell that it is one. */
export const mayBePassword = (text: string) =>
  (ONE_WORD.test(text) || FEW_WORDS_WITH_DIGIT.test(text)) && !ADDRESS.test(text)

/** What the window manager holds for such a program. Nobody tells whether it was selected in a password field. */
async function handedOver(server: XServer): Promise<ScreenSelection> {
  const { X, root } = server
  const [[manager], primary] = await Promise.all([
    server.read(root, '_NET_SUPPORTING_WM_CHECK'),
    server.atom('PRIMARY'),
  ])
  for (let waited = 0; waited < HAND_OVER; waited += STEP) {
    const owner = await answer<number>((done) => X.GetSelectionOwner(primary, done))
    if (owner && connectionOf(server, owner) === connectionOf(server, manager)) {
      const text = await readSelection(server)
      return { text, mayBePassword: mayBePassword(text.trim()) }
    }
    await sleep(STEP)
  }
  return { text: '' }
}

const connectionOf = ({ display }: XServer, id: number) => (id & ~display.resource_mask) >>> 0

/** Another program keeps what was selected in it last, long after the person has left it. */
async function ownerInFront(server: XServer): Promise<number> {
  const { X, root } = server
  const [primary, [active = 0], { focus }] = await Promise.all([
    server.atom('PRIMARY'),
    server.read(root, '_NET_ACTIVE_WINDOW'),
    // A page of the embedded browser has the keyboard within the main window.
    answer<{ focus: number }>((done) => X.GetInputFocus(done)),
  ])
  const owner = await answer<number>((done) => X.GetSelectionOwner(primary, done))
  if ([active, focus].some((id) => connectionOf(server, id) === connectionOf(server, owner))) return owner
  // An office program has a connection of its own for what is selected.
  const [ofOwner, ofActive] = await processesOf(server, [owner, active])
  return ofOwner && ofOwner === ofActive ? owner : 0
}

/** The programs' process numbers, in order; none where the server does not tell. */
async function processesOf({ X }: XServer, windows: number[]): Promise<number[]> {
  const resources = await answer<any>((done) => X.require('res', done))
  // It answers in any order.
  const ask = async (client: number) => {
    const specs = [{ client, mask: resources.ClientIdMask.LocalClientPID }]
    const ids = await answer<{ value: number[] }[]>((done) => resources.QueryClientIds(specs, done))
    return ids[0]?.value[0]
  }
  return Promise.all(windows.map(ask))
}

async function readSelection(server: XServer): Promise<string> {
  try {
    for (const [format, encoding] of Object.entries(ENCODINGS)) {
      const bytes = await fetchSelection(server, 'PRIMARY', format, LONGEST)
      if (bytes) return bytes.toString(encoding)
    }
  } catch {}
  return ''
}

/**
 * What the owner of a selection gives for it in one format, in full or up to about `longest` bytes. Nothing when
 * nothing is selected, or when it cannot be had in this format.
 */
export async function fetchSelection(
  server: XServer,
  selection: 'PRIMARY' | 'CLIPBOARD',
  format: string,
  longest: number,
): Promise<Buffer | undefined> {
  const { X, root } = server
  const [asked, target, inPieces] = await server.atoms([selection, format, 'INCR'])
  // The other program puts the content on a window of ours.
  const inbox = X.AllocID()
  X.CreateWindow(inbox, root, 0, 0, 1, 1, 0, 0, 0, 0, {
    overrideRedirect: true,
    eventMask: eventMask.PropertyChange,
  })
  const read = () =>
    answer<{ type: number; data: Buffer }>((done) =>
      X.GetProperty(0, inbox, asked, ANY_TYPE, 0, Math.ceil(longest / WORD), done),
    )
  try {
    X.ConvertSelection(inbox, asked, target, asked, NOW)
    const { property } = await server.next(
      PATIENCE,
      ({ name, requestor }) => name === 'SelectionNotify' && requestor === inbox,
    )
    if (!property) return
    const { type, data } = await read()
    if (type !== inPieces) return data

    // Each piece comes when the one before is taken away. The other program serves nobody else until the last.
    const pieces: Buffer[] = []
    for (let length = 0; ; ) {
      X.DeleteProperty(inbox, asked)
      await server.next(
        PATIENCE,
        ({ name, wid, state }) => name === 'PropertyNotify' && wid === inbox && state === NEW_VALUE,
      )
      const piece = (await read()).data
      if (!piece.length) return Buffer.concat(pieces)
      if (length < longest) pieces.push(piece)
      length += piece.length
    }
  } finally {
    X.DestroyWindow(inbox)
  }
}
