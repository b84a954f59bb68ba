import type { Sharing } from '../../../common/playbooks/playbook.ts'
import { Badge } from './marks.tsx'

/** Whether a playbook, template or gallery item is shared with the organisation. */
export const SharingBadge = ({ sharing }: { sharing: Sharing }) =>
  sharing === 'org' ? <Badge tone="accent">Org</Badge> : <Badge>Private</Badge>
