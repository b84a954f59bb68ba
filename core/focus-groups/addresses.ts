/** Where a tester goes. All tabs share their cookies, so only a host of one's own keeps a sign-in apart. */
import type { FocusGroupRun } from './run.ts'

const LOCAL_HOST = /^(localhost|127(\.\d+){3}|\[::1\])$/
const HOSTS_PER_BLOCK = 254

type Addressed = Pick<FocusGroupRun, 'url' | 'perTesterHosts'>

/** Empty for a target that is no web address. */
export const urlOf = (target: string): string =>
  (/^https?:\/\//i.test(target) && URL.parse(target)?.href) || ''

export const hasOwnHosts = ({ url, perTesterHosts }: Addressed): boolean =>
  perTesterHosts && !!url && LOCAL_HOST.test(new URL(url).hostname)

/** From 127.0.0.2 on: the first address stays the person's own. */
function hostFor(position: number): string {
  const number = position + 2
  if (number <= HOSTS_PER_BLOCK) return `127.0.0.${number}`
  return `127.0.${Math.floor(number / HOSTS_PER_BLOCK)}.${(number % HOSTS_PER_BLOCK) + 1}`
}

export function testerUrl(run: Addressed, position: number): string {
  if (!hasOwnHosts(run)) return run.url
  const url = new URL(run.url)
  url.hostname = hostFor(position)
  return url.href
}
