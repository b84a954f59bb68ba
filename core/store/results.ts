import { rmSync } from 'node:fs'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Chat } from '../../common/chats/chats.ts'
import { uid } from '../../common/ids.ts'
import { isRecord } from '../../common/records.ts'
import type { Store } from './store.ts'

/** Some services make call ids longer than a file name may be. */
const NAME_LENGTH = 100

/** The path of a result. Names of another form may stand in a record that came from elsewhere. */
function resultPath(store: Store, file: unknown) {
  if (typeof file === 'string' && /^[\w-]+\.txt$/.test(file)) return join(store.resultsDir, file)
}

export async function saveResult(
  store: Store,
  callId: string,
  text: string,
  isPrivate = false,
): Promise<string> {
  const name = callId.replace(/[^\w-]/g, '_').slice(0, NAME_LENGTH) || uid('tc_')
  const another = () => `${name}${uid('-')}.txt`
  if (isPrivate) {
    const file = another()
    store.privateResults.set(file, text)
    return file
  }
  // Model servers repeat their call ids ("call_0"): a name that is taken gets an ending of its own.
  await mkdir(store.resultsDir, { recursive: true })
  let file = `${name}.txt`
  while (!(await createFile(join(store.resultsDir, file), text))) file = another()
  return file
}

/** False when there is such a file already. */
async function createFile(path: string, text: string): Promise<boolean> {
  try {
    await writeFile(path, text, { flag: 'wx' })
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
    throw error
  }
}

export async function readResult(store: Store, file: string): Promise<string | undefined> {
  const path = resultPath(store, file)
  if (store.privateResults.has(file) || !path) return store.privateResults.get(file)
  try {
    return await readFile(path, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return
    throw error
  }
}

/** The file names of the long results that some steps name. */
export const resultFiles = (parts: unknown[]): string[] =>
  parts.flatMap((part) => (isRecord(part) && typeof part.resultFile === 'string' ? part.resultFile : []))

export const partsOf = ({ messages, replaced }: Pick<Chat, 'messages' | 'replaced'>): unknown[] => [
  ...messages.flatMap((message) => (message.role === 'assistant' && message.parts) || []),
  ...(replaced ? partsOf({ messages: replaced.messages, replaced: replaced.earlier }) : []),
]

/** Deletes the long results of these steps. */
export function dropResults(store: Store, parts: unknown[]) {
  for (const file of resultFiles(parts)) {
    store.privateResults.delete(file)
    try {
      rmSync(resultPath(store, file) ?? '', { force: true })
    } catch {}
  }
}
