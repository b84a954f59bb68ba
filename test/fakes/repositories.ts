/** Lets the code host make repositories and take files. Like the real one, it replaces a file only by its sha. */
import { hash } from 'node:crypto'
import type { CodeHost } from './code-host.ts'
import { sendJson } from './http-server.ts'

const CONTENTS = /^\/repos\/ada\/([^/]+)(?:\/contents\/(.+))?$/

export function keepRepositories(host: CodeHost) {
  let lastId = 100
  const repos = {
    byName: new Map<string, { id: number; files: Map<string, string> }>(),
    refusedFile: undefined as string | undefined,
    add(name: string) {
      const repo = { id: ++lastId, files: new Map<string, string>() }
      repos.byName.set(name, repo)
      return repo
    },
  }

  function find(path: string) {
    const [, name, file] = CONTENTS.exec(path) ?? []
    const repo = repos.byName.get(name)
    const content = repo?.files.get(file)
    return { repo, file, sha: content === undefined ? undefined : hash('sha1', content) }
  }

  host.on('POST /user/repos', ({ body: { name } }, res) => {
    if (repos.byName.has(name)) sendJson(res, 422, { message: 'Repository creation failed.' })
    else sendJson(res, 201, { id: repos.add(name).id, name })
  })
  // Without the end of a path, these take whatever no earlier route has.
  host.on('GET ', ({ path }, res) => {
    const { repo, file, sha } = find(path)
    if (repo && (sha || !file)) return file ? { sha } : { id: repo.id }
    sendJson(res, 404, { message: 'Not Found' })
  })
  host.on('PUT ', ({ path, body }, res) => {
    const { repo, file, sha } = find(path)
    if (!repo) return sendJson(res, 404, { message: 'Not Found' })
    if (file === repos.refusedFile) return sendJson(res, 409, { message: 'Repository rule violations found' })
    if (body.sha !== sha)
      return sendJson(res, 422, { message: 'Invalid request.\n\n"sha" wasn\'t supplied.' })
    repo.files.set(file, Buffer.from(body.content, 'base64').toString())
    sendJson(res, sha ? 200 : 201, {})
  })
  return repos
}
