import type { App } from '../../common/app.ts'
import type { PromptTemplate } from '../../common/prompt-library/template.ts'
import { extractVariables } from '../../common/prompt-library/variables.ts'
import { is } from '../../common/shape.ts'
import { type DataFile, listFile } from '../store/data-file.ts'
import { maybe } from '../store/form.ts'
import { TEXT, TIMES } from '../store/forms.ts'

type Stored = Omit<PromptTemplate, 'variables'>

const WORDS = is.required(is.either(is.text, is.number))
const STORED = {
  id: TEXT,
  title: WORDS,
  body: WORDS,
  shortcut: '',
  tags: [''],
  scope: maybe(''),
  starterMode: maybe(''),
  uses: 0,
  revision: 1,
  ...TIMES,
}

/** The host and every organisation share this file, so each change reads it first and writes it at once. */
export function templatesFile(app: App): DataFile<PromptTemplate[]> {
  const options = { indent: 2, wrappedIn: ['templates', 'items'] }
  const file = listFile<Stored>((app.host ?? app).store, 'prompts.json', STORED, options)
  return {
    path: file.path,
    read: () => file.read().map(complete),
    write: (templates) => file.write(templates.map(({ variables, ...stored }) => stored)),
  }
}

const complete = (stored: Stored): PromptTemplate => ({
  ...stored,
  title: String(stored.title),
  body: String(stored.body),
  scope: stored.scope || 'private',
  projectId: stored.projectId ?? null,
  starterMode: stored.starterMode || 'chat',
  favorite: stored.favorite === true,
  owner: stored.owner ?? null,
  org: stored.org ?? null,
  lastUsedAt: stored.lastUsedAt ?? null,
  variables: extractVariables(String(stored.body)),
})
