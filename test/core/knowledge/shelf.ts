import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { LibrarySource } from '../../../common/chats/messages.ts'
import type { LibrarySummary } from '../../../common/knowledge.ts'
import type { Client } from '../../client.ts'
import { freshFolder } from '../../start.ts'

/** A folder with these files, by their paths in it. */
export async function folderWith(files: Record<string, string>, folder?: string): Promise<string> {
  folder ??= await freshFolder()
  for (const [name, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, name)), { recursive: true })
    await writeFile(join(folder, name), text)
  }
  return folder
}

/** Lines of some length that share no word with a question, but for those that are given by their numbers. */
export const lines = (count: number, special: Record<number, string> = {}): string =>
  Array.from(
    { length: count },
    (_, at) => `${special[at + 1] ?? `Filler ${at + 1} ${'lorem '.repeat(8)}`}\n`,
  ).join('')

/** Gives the library once it has been indexed. */
export async function addLibrary(client: Client, paths: string[], name = 'Notes'): Promise<LibrarySummary> {
  const { id } = await client.post('/api/libraries', { name, paths })
  await client.event('library.indexing', (data) => data.id === id && data.status !== 'indexing')
  const { libraries } = await client.get('/api/libraries')
  return libraries.find((library: LibrarySummary) => library.id === id)
}

export const sources = async (client: Client, id: string, query: string): Promise<LibrarySource[]> =>
  (await client.get(`/api/libraries/${id}/sources?limit=30&q=${encodeURIComponent(query)}`)).sources
