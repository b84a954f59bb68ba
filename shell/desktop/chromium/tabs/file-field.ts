import type { PageFile } from '../../../../core/browser/browser.ts'
import type { Session } from '../protocol.ts'
import { takeFile, takePiece } from './file-bytes.js'

/** Bytes that go to the page in one message. */
const PIECE = 3_000_000

/** A file of this PC is named by its path. Of any other the page gets the bytes, so that no copy lies on the disk. */
export async function putIntoField(
  session: Session,
  objectId: string,
  file: string | PageFile,
): Promise<void> {
  if (typeof file === 'string') return session.send('DOM.setFileInputFiles', { objectId, files: [file] })
  const call = async (script: (...values: never[]) => void, ...values: string[]) => {
    const { exceptionDetails } = await session.send('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration: String(script),
      arguments: values.map((value) => ({ value })),
    })
    if (exceptionDetails) throw new Error(`The page did not take "${file.name}".`)
  }
  const bytes = Buffer.from(file.bytes.buffer, file.bytes.byteOffset, file.bytes.byteLength)
  for (let at = 0; at < bytes.length; at += PIECE)
    await call(takePiece, bytes.toString('base64', at, at + PIECE))
  await call(takeFile, file.name, file.mime)
}
