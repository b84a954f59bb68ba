import { existsSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { onTestFinished } from 'vitest'
import { FakeServer, sendJson } from './http-server.ts'

/** A web server that gives out the files of a folder, and is gone with the test. */
export async function serveFeed(folder: string): Promise<FakeServer> {
  const server = await new FakeServer().listen()
  onTestFinished(() => server.close())
  return server.on('GET ', ({ path }, res) => {
    const file = join(folder, basename(path))
    if (!existsSync(file)) return sendJson(res, 404, {})
    res.end(readFileSync(file))
  })
}
