import { Image } from 'lucide-react'
import { useState } from 'react'
import { ActionButton } from '../widgets/buttons.tsx'

interface PictureProps {
  src?: string
  alt?: string
  title?: string
}

/**
 * A picture in a reply. One at an outside address loads when the person asks for it: a web page that was read
 * for the answer could otherwise have private text carried away in that address.
 */
export function Picture({ src = '', alt = '', title }: PictureProps) {
  const [isWanted, setWanted] = useState(false)
  const [isMissing, setMissing] = useState(false)
  const url = URL.parse(src, location.href)
  if (!src || !url) return alt
  if (url.origin !== location.origin && !isWanted) {
    return (
      <ActionButton size="sm" icon={Image} title={src} data-picture={alt} onClick={() => setWanted(true)}>
        Show picture from {url.host}
      </ActionButton>
    )
  }
  if (isMissing) {
    return (
      <a href={src} target="_blank" rel="noreferrer">
        {alt || src} (the picture did not load)
      </a>
    )
  }
  return (
    <img src={src} alt={alt} title={title} referrerPolicy="no-referrer" onError={() => setMissing(true)} />
  )
}
