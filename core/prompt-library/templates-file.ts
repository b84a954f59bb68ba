import type { App } from '../../common/app.ts'
import type { PromptTemplate } from '../../common/prompt-library/template.ts'
import { extractVariables } from '../../common/prompt-library/variables.ts'
import { is } from '../../common/shape.ts'
import { type DataFile, dataFile } from '../store/data-file.ts'

type Stored = Partial<PromptTemplate> & Pick<PromptTemplate, 'id' | 'title' | 'body'>
/** Older files wrap the list. */
type Content = Stored[] | { templates?: Stored[]; items?: Stored[] }

const LIST = is.list(is.anything)
const CONTENT = is.either(LIST, is.record({ templates: LIST, items: LIST }))

/** The host and every organisation share this file, so each change reads it first and writes it at once. */
export function templatesFile(app: App): DataFile<PromptTemplate[]> {
  const file = dataFile<Content>((app.host ?? app).store, 'prompts.json', CONTENT, () => [], { indent: 2 })
  return {
    path: file.path,
    read() {
      const content = file.read()
      const all = Array.isArray(content) ? content : (content.templates ?? content.items ?? [])
      return all.filter((stored) => stored?.id && stored.title != null && stored.body != null).map(complete)
    },
    write: (templates) => file.write(templates.map(({ variables, ...stored }) => stored)),
  }
}

const complete = (stored: Stored): PromptTemplate => ({
  ...stored,
  title: String(stored.title),
  shortcut: stored.shortcut ?? '',
  body: String(stored.body),
  tags: Array.isArray(stored.tags) ? stored.tags : [],
  scope: stored.scope || 'private',
  projectId: stored.projectId ?? null,
  starterMode: stored.starterMode || 'chat',
  favorite: stored.favorite === true,
  owner: stored.owner ?? null,
  org: stored.org ?? null,
  uses: stored.uses ?? 0,
  lastUsedAt: stored.lastUsedAt ?? null,
  revision: stored.revision ?? 1,
  createdAt: stored.createdAt ?? 0,
  updatedAt: stored.updatedAt ?? 0,
  variables: extractVariables(String(stored.body)),
})
