import { useEffect, useRef } from 'react'
import { announceText } from '../../store/announcer.ts'
import { notify } from '../../store/notices.ts'
import { useAppStore } from '../../store/store.ts'

/** Speaks up once for every question to the person, those that wait since before the start included. */
export function useApprovalNotices(): void {
  const approvals = useAppStore((state) => state.approvals)
  const told = useRef(new Set<string>())
  useEffect(() => {
    const state = useAppStore.getState()
    for (const { id, tool, chatId, agentId } of approvals) {
      if (told.current.has(id)) continue
      told.current.add(id)
      announceText(`Approval needed: ${tool}`)
      notify(state, {
        tag: id,
        kind: 'approval',
        title: 'Needs approval',
        body: `Allow ${tool?.replaceAll('_', ' ') || 'an action'}?`,
        target: { chatId: chatId ?? undefined, agentId: agentId ?? undefined },
      })
    }
  }, [approvals])
}
