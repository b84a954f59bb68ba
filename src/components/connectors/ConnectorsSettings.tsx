import { useState } from 'react'
import { useAppStore } from '../../store/store.ts'
import { ForEverybody } from '../settings/ForEverybody.tsx'
import { Tabs } from '../widgets/Tabs.tsx'
import { AddConnector } from './AddConnector.tsx'
import { ConnectorCard } from './ConnectorCard.tsx'
import { ConnectorCatalog } from './ConnectorCatalog.tsx'
import { ConnectorSection } from './ConnectorSection.tsx'
import './connectors.css'

const TABS = ['connected', 'discover'] as const

export function ConnectorsSettings() {
  const count = useAppStore((state) => state.mcp.length)
  const [chosen, choose] = useState<(typeof TABS)[number]>('connected')
  const words = { connected: `Connected (${count})`, discover: 'Discover' }
  return (
    <ForEverybody>
      <div className="connectors-tabs">
        <Tabs label="Connectors" tabs={TABS} tab={chosen} onChange={choose} wordsOf={(tab) => words[tab]} />
      </div>
      <div role="tabpanel" aria-label={words[chosen]}>
        {chosen === 'connected' ? <ConnectedConnectors /> : <ConnectorCatalog />}
      </div>
    </ForEverybody>
  )
}

/** First how each connector is doing, then how each is set up. */
function ConnectedConnectors() {
  const connectors = useAppStore((state) => state.mcp)
  return (
    <>
      <div className="section connectors-list">
        {connectors.map((connector) => (
          <ConnectorCard key={connector.id} connector={connector} />
        ))}
        {!connectors.length && (
          <p className="empty">No connectors yet. Use Discover to add one in one click.</p>
        )}
      </div>
      {connectors.map((connector) => (
        <ConnectorSection key={connector.id} connector={connector} />
      ))}
      <AddConnector />
    </>
  )
}
