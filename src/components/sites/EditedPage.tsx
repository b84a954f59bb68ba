import { type ComponentProps, useEffect, useRef, useState } from 'react'
import { type ShownSite, SITE_SANDBOX } from '../../../common/sites.ts'
import { useAppStore } from '../../store/store.ts'
import { toastFailure } from '../widgets/toast-failure.ts'
import { editInPlace } from './edit-in-place.ts'

/**
 * The page without its scripts, to be typed into. It stays through its own saves, since the person is in the
 * next paragraph by then. Any other new version loads it anew: its next save would undo that one.
 */
export function EditedPage({ site, ...frame }: { site: ShownSite } & ComponentProps<'iframe'>) {
  const { saveSiteText, toast } = useAppStore.getState()
  const [shown, setShown] = useState({ version: site.currentVersion, loads: 0 })
  const [saves, setSaves] = useState(0)
  if (!saves && shown.version !== site.currentVersion) {
    setShown({ version: site.currentVersion, loads: shown.loads + 1 })
  }

  // A frame that is taken away tells of no lost focus.
  const saveChanges = useRef<() => void>(undefined)
  useEffect(() => () => saveChanges.current?.(), [])

  async function save(markup: string): Promise<void> {
    setSaves((count) => count + 1)
    try {
      const { currentVersion } = await saveSiteText(site.id, markup)
      setShown(({ loads }) => ({ version: currentVersion, loads }))
      toast('Text saved as a new version.', 'ok')
    } finally {
      setSaves((count) => count - 1)
    }
  }

  function begin({ contentDocument: page }: HTMLIFrameElement): void {
    const isPage = page?.contentType === 'text/html'
    saveChanges.current = isPage ? editInPlace(page, (markup) => toastFailure(save(markup))) : undefined
    if (!isPage) toast('Click-to-edit needs the preview loaded. Reload it and try again.', 'bad')
  }

  return (
    <iframe
      key={shown.loads}
      {...frame}
      sandbox={SITE_SANDBOX.editing}
      src={`${site.previewUrl}?edit=1`}
      onLoad={(event) => begin(event.currentTarget)}
    />
  )
}
