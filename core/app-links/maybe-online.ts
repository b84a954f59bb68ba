/**
 * The posts whose last button may have been clicked, without the app having heard that they are done. Its own
 * list cannot be trusted with that: a report may be lost, and a job that starts again is reported as "claimed".
 */
import type { App } from '../../common/app.ts'
import type { AppLink } from '../../common/app-links.ts'
import { is } from '../../common/shape.ts'
import { listFile } from '../store/data-file.ts'
import type { Job } from './link-api.ts'

const KEPT = 500

const fileOf = ({ store }: App) => listFile<string>(store, 'app-link-posts.json', is.text)

const keyOf = ({ base, app }: AppLink, { id }: Job) => `${base} ${app} ${id}`

export const mayBeOnline = (app: App, link: AppLink, job: Job): boolean =>
  fileOf(app).read().includes(keyOf(link, job))

export function setMayBeOnline(app: App, link: AppLink, job: Job, isSo: boolean): void {
  const file = fileOf(app)
  const key = keyOf(link, job)
  const others = file.read().filter((other) => other !== key)
  file.write(isSo ? [...others, key].slice(-KEPT) : others)
}
