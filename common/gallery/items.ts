/** The gallery's library: what can be used again, published, exported and imported. */
import type { ModelRef } from '../models/models.ts'
import type { Sharing } from '../playbooks/playbook.ts'
import { holdsWords } from '../words.ts'

export type GalleryAction = 'add' | 'update' | 'publish' | 'import' | 'remove'

export const GALLERY_KINDS = ['playbook', 'persona', 'prompt'] as const
export type GalleryKind = (typeof GALLERY_KINDS)[number]
export const isGalleryKind = (kind: unknown): kind is GalleryKind => GALLERY_KINDS.includes(kind as never)

/** Begins the id under which a saved playbook shows in the gallery. */
export const PLAYBOOK_VIEW = 'pb:'

export interface GalleryBodies {
  playbook: { steps: string[]; notes: string }
  persona: { instructions: string; model: ModelRef | string | null; tools: string[] }
  prompt: { text: string }
}

/** What of an item travels to another PC. */
export type GalleryContent = {
  [Kind in GalleryKind]: { kind: Kind; body: GalleryBodies[Kind] }
}[GalleryKind] & {
  title: string
  description: string
  tags: string[]
  /** The playbook that the item stands for. */
  sourcePlaybookId: string | null
}

export type GalleryItem = GalleryContent & {
  id: string
  /** `org` shares it with the organisation named in `org`. */
  visibility: Sharing
  owner: string | null
  org: string | null
  version: number
  uses: number
  createdAt: number
  updatedAt: number
  /** The mark by which an import knows what is there already. */
  fingerprint: string
}

export interface GalleryExport {
  format: 'brennic-gallery'
  version: 1
  exportedAt: number
  fingerprint: string
  item: GalleryContent
}

/** What is needed to apply an item. */
export type GalleryUse = { item: GalleryItem } & (
  | { kind: 'playbook'; steps: string[]; playbookId: string | null }
  | ({ kind: 'persona'; personaId: string } & GalleryBodies['persona'])
  | { kind: 'prompt'; text: string; variables: string[] }
)

export const itemMentions = ({ title, description, tags }: GalleryItem, search: string): boolean =>
  holdsWords([title, description, ...tags].join(' '), search)

/** Other than in the prompt library, a name may hold dots and no spaces, and its case counts. */
const VARIABLE = /\{\{\s*([\p{L}\p{M}\p{N}_.-]+)\s*\}\}/gu

export const detectVariables = (text: string): string[] => [
  ...new Set(Array.from(text.matchAll(VARIABLE), ([, name]) => name)),
]

/** Fills in one variable after the other; one without a value leaves nothing. */
export const fillVariables = (text: string, values: Map<string, string>): string =>
  detectVariables(text).reduce(
    (filled, name) =>
      filled.replace(VARIABLE, (whole, found) => (found === name ? (values.get(name) ?? '') : whole)),
    text,
  )
