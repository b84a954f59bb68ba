import { useState } from 'react'
import { useAppStore } from '../../store/store.ts'
import { AddConnector } from './AddConnector.tsx'
import { ConnectorCard } from './ConnectorCard.tsx'
import { ConnectorCatalog } from './ConnectorCatalog.tsx'
import { ConnectorSection } from './ConnectorSection.tsx'
import './connectors.css'

export function ConnectorsSettings() {
  const count = useAppStore((state) => state.mcp.length)
  const [chosen, choose] = useState<'connected' | 'discover'>('connected')
  const tabs = { connected: `Connected (${count})`, discover: 'Discover' }
  return (
    <>
      <div className="connectors-tabs">
        <div className="switcher" role="tablist" aria-label="Connectors">
          {(['connected', 'discover'] as const).map((tab) => (
            <button
              key={tab}
              type="button"
              role="tab"
              aria-selected={tab === chosen}
              onClick={() => choose(tab)}
            >
              {tabs[tab]}
            </button>
          ))}
        </div>
      </div>
      <div role="tabpanel" aria-label={tabs[chosen]}>
        {chosen === 'connected' ? <ConnectedConnectors /> : <ConnectorCatalog />}
      </div>
    </>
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
