import type { App } from '../../common/app.ts'
import { type GalleryContent, type GalleryItem, PLAYBOOK_VIEW } from '../../common/gallery/items.ts'
import type { PlaybookEntry } from '../../common/playbooks/playbook.ts'
import { fingerprintOf } from './content.ts'

export const isPlaybookView = ({ id }: { id: string }) => id.startsWith(PLAYBOOK_VIEW)
export const playbookIdOf = (viewId: string) => viewId.slice(PLAYBOOK_VIEW.length)

/** Every saved playbook shows in the gallery without being copied. */
export const playbookViews = ({ host, playbooks }: App): GalleryItem[] =>
  [...(host?.playbooks.list(null) ?? []), ...playbooks.list(null)].map(viewOf)

function viewOf(playbook: PlaybookEntry): GalleryItem {
  const { id, title, task, keywords, steps, notes, owner, version, uses, createdAt, updatedAt } = playbook
  const content: GalleryContent = {
    kind: 'playbook',
    title: title || 'Playbook',
    description: task,
    tags: keywords,
    body: { steps, notes },
    sourcePlaybookId: id,
  }
  return {
    id: PLAYBOOK_VIEW + id,
    ...content,
    visibility: 'private',
    owner,
    org: null,
    version,
    uses,
    createdAt,
    updatedAt,
    fingerprint: fingerprintOf(content),
  }
}
