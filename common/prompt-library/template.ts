import type { Sharing } from '../playbooks/playbook.ts'
import { holdsWords } from '../words.ts'

export const STARTER_MODES = ['chat', 'swarm', 'fanout', 'tournament', 'focus'] as const
export type StarterMode = (typeof STARTER_MODES)[number]

/** What a person decides about a template. */
export interface TemplateFields {
  title: string
  /** What is typed after "/" to find the template; may be empty. */
  shortcut: string
  body: string
  tags: string[]
  scope: Sharing
  projectId: string | null
  /** The mode whose phrase is put before the filled text. */
  starterMode: StarterMode
  favorite: boolean
}

/** A prompt with blanks. */
export interface PromptTemplate extends TemplateFields {
  id: string
  owner: string | null
  org: string | null
  uses: number
  lastUsedAt: number | null
  /** Rises with every change, not with a use. */
  revision: number
  createdAt: number
  updatedAt: number
  /** The blanks of the body; never stored. */
  variables: string[]
}

export interface TemplateFilters {
  query?: string
  /** `org` or `private`; anything else keeps all. */
  scope?: string
  projectId?: string | null
  favorite?: boolean
  tag?: string
}

/** Favourites first, then the most used. */
const byFavour = (a: PromptTemplate, b: PromptTemplate): number =>
  Number(b.favorite) - Number(a.favorite) || b.uses - a.uses

/** The words by which a template is known. */
export const namesOf = ({ title, shortcut, tags }: PromptTemplate): string =>
  `${title} ${shortcut} ${tags.join(' ')}`.toLowerCase()

export function searchTemplates(templates: PromptTemplate[], filters: TemplateFilters): PromptTemplate[] {
  const { query = '', scope, projectId, favorite, tag } = filters
  return templates
    .filter((template) => (scope !== 'org' && scope !== 'private') || template.scope === scope)
    .filter((template) => !projectId || template.projectId === projectId)
    .filter((template) => !favorite || template.favorite)
    .filter((template) => !tag || template.tags.includes(tag.toLowerCase()))
    .filter((template) => holdsWords(`${namesOf(template)} ${template.body}`, query))
    .sort((a, b) => byFavour(a, b) || b.updatedAt - a.updatedAt)
}
