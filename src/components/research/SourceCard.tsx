import { X } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { isWebAddress } from '../../../common/connectors.ts'
import type { DossierEntry } from '../../../common/research.ts'
import { IconButton } from '../widgets/buttons.tsx'
import { useEscape } from '../widgets/layers.ts'

/** What stands behind one citation. It takes the focus, and gives it back to the citation. */
export function SourceCard({ source, onClose }: { source: DossierEntry; onClose(): void }) {
  const { n, title, url, seenDate, publishedDate, status, excerpt, claims, quotes = [excerpt] } = source
  const card = useRef<HTMLDivElement>(null)
  useEscape(true, onClose)
  useEffect(() => {
    const opener = document.activeElement as HTMLElement | null
    card.current?.focus({ preventScroll: true })
    return () => {
      if (document.activeElement === document.body) opener?.focus({ preventScroll: true })
    }
  }, [])

  const facts = { Seen: seenDate, Published: publishedDate, Status: status }
  return (
    <div
      ref={card}
      className="float stack research-source"
      role="dialog"
      aria-label={`Source ${n}`}
      tabIndex={-1}
    >
      <header>
        <h3>Source [{n}]</h3>
        <IconButton icon={X} label="Close source" onClick={onClose} />
      </header>
      <p>
        <strong dir="auto">{title}</strong>
        <br />
        {isWebAddress(url) ? (
          <a href={url} target="_blank" rel="noreferrer">
            {url}
          </a>
        ) : (
          url
        )}
      </p>
      <dl>
        {Object.entries(facts).map(([name, value]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd>{value || '—'}</dd>
          </div>
        ))}
      </dl>
      <div>
        <h4>{claims.length > 1 ? 'Excerpts used' : 'Excerpt used'}</h4>
        {claims.map((claim, index) => (
          <div key={claim} className="mb-2">
            {quotes[index] && <blockquote dir="auto">“{quotes[index]}”</blockquote>}
            <p dir="auto">
              <strong>Claim:</strong> {claim}
            </p>
          </div>
        ))}
      </div>
    </div>
  )
}
