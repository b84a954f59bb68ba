import { LogOut } from 'lucide-react'
import { useAppStore } from '../../../store/store.ts'

/** Who is signed in, where people come in by the web. */
export function Person() {
  const web = useAppStore((state) => state.web)
  if (!web) return null
  return (
    <>
      <span className="frame-word mx-2" title={`${web.user} · ${web.orgName}`}>
        <strong>{web.name}</strong> · {web.orgName}
      </span>
      <a className="icon-button" href="/auth/logout" aria-label="Sign out" title="Sign out">
        <LogOut className="flip" />
        <span className="frame-word">Sign out</span>
      </a>
    </>
  )
}
