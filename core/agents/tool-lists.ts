import type { SpawnOptions } from './spawn.ts'

const WEB_READ = ['web_search', 'web_fetch']
const FILE_READ = ['read_file', 'list_directory', 'search_files']
/** For whoever finds their way through web pages as a person does. */
export const BROWSING = [
  'browser_open',
  'browser_snapshot',
  'browser_click',
  'browser_type',
  'browser_select',
  'browser_press',
  'browser_scroll',
  'browser_screenshot',
  'browser_navigate',
  'browser_wait',
]

/** The tools of a planned swarm: all of the groups that were named, else only those that read. */
export function readingTools(
  groups: string[] | undefined,
  hasContextPaths: boolean,
): Pick<SpawnOptions, 'tools' | 'allow'> {
  if (groups?.length) return { tools: groups, allow: null }
  if (hasContextPaths) return { tools: ['web', 'pc'], allow: [...WEB_READ, ...FILE_READ] }
  return { tools: ['web'], allow: WEB_READ }
}
