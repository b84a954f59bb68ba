import { readdir, stat } from 'node:fs/promises'
import type { ServerResponse } from 'node:http'
import { dirname, extname, join, normalize, sep } from 'node:path'
import { installOf, versionsFolder } from '../../scripts/versions.mjs'
import { HOST } from '../system/own-address.ts'
import { send, stream } from './reply.ts'

export const STATIC_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.json': 'application/json',
}

const INDEX = 'index.html'
const PAGE_POLICY = [
  "default-src 'self'",
  "img-src 'self' data: blob: https:",
  "media-src 'self' data: blob:",
  "style-src 'self' 'unsafe-inline'",
  "script-src 'self'",
  "connect-src 'self'",
  "font-src 'self' data:",
  "frame-ancestors 'self'",
].join('; ')
const YEAR = 31_536_000

/** Sends a file of the built interface; any other path is a place in it and gets its page. */
export async function sendInterface(
  res: ServerResponse,
  distDir: string | undefined,
  path: string,
): Promise<void> {
  if (!distDir) return send(res, 404, 'no UI', 'text/plain')
  const name = decodeURIComponent(path)
  const file = (await fileIn(distDir, name)) ?? (await earlierPart(distDir, name)) ?? join(distDir, INDEX)
  res.writeHead(200, {
    'Content-Type': STATIC_TYPES[extname(file)] ?? 'application/octet-stream',
    // The worker that holds the event stream obeys its own file's policy, not the page's.
    // Pages that a model wrote run at its other name.
    'Content-Security-Policy': `${PAGE_POLICY}; frame-src 'self' ${res.req.headers.host?.replace(HOST, 'localhost')}`,
    'Cache-Control': cacheControl(distDir, file),
  })
  await stream(res, file)
}

function cacheControl(distDir: string, file: string): string {
  if (file === join(distDir, INDEX)) return 'no-store'
  return file.startsWith(join(distDir, 'assets', sep)) ? `max-age=${YEAR}` : 'no-cache'
}

async function fileIn(folder: string, name: string): Promise<string | undefined> {
  const file = normalize(join(folder, name))
  if (!file.startsWith(normalize(folder + sep))) return
  const stats = await stat(file).catch(() => undefined)
  return stats?.isFile() ? file : undefined
}

/**
 * A page that was open before an update goes on, and asks for the parts of its own version. That still lies beside
 * this one, and the name of a part tells what is in it.
 */
async function earlierPart(distDir: string, name: string): Promise<string | undefined> {
  if (!name.startsWith('/assets/')) return
  const install = installOf(dirname(distDir))
  const others = versionsFolder(install)
  const versions = await readdir(others).catch(() => [])
  const roots = [install, ...versions.map((version) => join(others, version))]
  return (await Promise.all(roots.map((root) => fileIn(join(root, 'dist'), name)))).find(Boolean)
}
