import type { Owned } from '../../common/owners.ts'
import { isLimitedWebUser } from './start.ts'
import { useAppStore } from './store.ts'

/** Whether the person may change a record: a member of an organisation their own, everybody else all. */
export function useIsMine(): (record: Owned) => boolean {
  const web = useAppStore((state) => state.web)
  return ({ owner }) => !isLimitedWebUser(web) || owner === web?.user
}
