import { useEffect, useState } from 'react'
import { onAnnouncement } from '../../store/announcer.ts'
import { useAppStore } from '../../store/store.ts'

/** A text that is set again only counts as new after the region was empty for a moment. */
const PAUSE = 30

/** Where screen readers hear what happens, unless the person has switched that off. */
export function LiveRegion() {
  const [text, setText] = useState('')
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    const stop = onAnnouncement((news) => {
      if (useAppStore.getState().settings?.accessibility?.announcements === false) return
      clearTimeout(timer)
      setText('')
      timer = setTimeout(() => setText(news), PAUSE)
    })
    return () => {
      stop()
      clearTimeout(timer)
    }
  }, [])
  return (
    <div className="sr-only" role="status" aria-live="polite" aria-atomic="true">
      {text}
    </div>
  )
}
