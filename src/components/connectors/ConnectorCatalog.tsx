import { useEffect, useState } from 'react'
import {
  type ConnectorCatalog as Catalog,
  EVERY_CATEGORY,
  searchCatalog,
} from '../../../common/connectors.ts'
import { errorText } from '../../../common/errors.ts'
import { api } from '../../api/client.ts'
import { Loading } from '../widgets/Empty.tsx'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { Chips, SearchBox } from '../widgets/fields.tsx'
import { CatalogCard } from './CatalogCard.tsx'

export function ConnectorCatalog() {
  const [catalog, setCatalog] = useState<Catalog>()
  const [failure, setFailure] = useState('')
  const [query, setQuery] = useState('')
  const [category, setCategory] = useState(EVERY_CATEGORY)
  /** The entry whose confirmation is open. */
  const [confirming, setConfirming] = useState<string>()
  useEffect(() => {
    api<Catalog>('/api/mcp/catalog').then(setCatalog, (error) => setFailure(errorText(error)))
  }, [])

  if (failure || !catalog)
    return (
      <div className="section">
        {failure ? (
          <ErrorLine text={`The connector library could not be loaded: ${failure}`} />
        ) : (
          <Loading>Loading the connector library…</Loading>
        )}
      </div>
    )
  const shown = searchCatalog(catalog.entries, category, query)
  return (
    <div className="section connectors-list">
      <SearchBox
        label="Search connectors"
        hint="Search connectors (GitHub, docs, files…)"
        text={query}
        onChange={setQuery}
      />
      <fieldset className="flex flex-wrap gap-1" aria-label="Categories">
        <Chips options={catalog.categories} chosen={category} onPress={setCategory} />
      </fieldset>
      {catalog.web && (
        <p>
          Web mode: only remote connectors are shown. Local (stdio) connectors are desktop only, so they never
          appear here.
        </p>
      )}
      {shown.map((entry) => (
        <CatalogCard
          key={entry.id}
          entry={entry}
          isConfirming={entry.id === confirming}
          onConfirming={(isOpen) =>
            setConfirming((open) => (isOpen ? entry.id : open === entry.id ? undefined : open))
          }
        />
      ))}
      {!shown.length && <p className="empty">No connectors match. Try another search.</p>}
    </div>
  )
}
