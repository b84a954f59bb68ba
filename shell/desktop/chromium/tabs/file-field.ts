import { readFile, stat } from 'node:fs/promises'
import { baseName, guessMime } from '../../../../common/files.ts'
import type { PageFile } from '../../../../core/browser/browser.ts'
import type { Session } from '../protocol.ts'
import { sizeOfFile, spareField, takeFile, takePiece } from './file-bytes.js'

/** Bytes that go to the page in one message. */
const PIECE = 3_000_000

/** A file that the engine can open is named by its path. Of any other the page gets the bytes: no copy lies on the disk. */
export async function putIntoField(
  session: Session,
  objectId: string,
  file: string | PageFile,
): Promise<void> {
  if (typeof file !== 'string') return sendBytes(session, objectId, file)
  if (await canOpen(session, objectId, file)) return nameFile(session, objectId, file)
  const name = baseName(file)
  await sendBytes(session, objectId, { name, mime: guessMime(name), bytes: await readFile(file) })
}

const nameFile = (session: Session, objectId: string, path: string): Promise<void> =>
  session.send('DOM.setFileInputFiles', { objectId, files: [path] })

/** An engine from an application store sees only a part of this PC's files, and any other as an empty one. */
async function canOpen(session: Session, objectId: string, path: string): Promise<boolean> {
  const run = (objectId: string, script: () => unknown, returnByValue: boolean) =>
    session.send('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration: String(script),
      awaitPromise: true,
      returnByValue,
    })
  const spare = (await run(objectId, spareField, false)).result.objectId!
  await nameFile(session, spare, path)
  const { result } = await run(spare, sizeOfFile, true)
  return result.value === (await stat(path)).size
}

async function sendBytes(session: Session, objectId: string, { name, mime, bytes }: PageFile): Promise<void> {
  const call = async (script: (...values: never[]) => void, ...values: string[]) => {
    const { exceptionDetails } = await session.send('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration: String(script),
      arguments: values.map((value) => ({ value })),
    })
    if (exceptionDetails) throw new Error(`The page did not take "${name}".`)
  }
  const whole = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  for (let at = 0; at < whole.length; at += PIECE)
    await call(takePiece, whole.toString('base64', at, at + PIECE))
  await call(takeFile, name, mime)
}
