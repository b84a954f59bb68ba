/** A window that shows one reply, and what else belongs to it. */
import { type ComponentType, createElement } from 'react'
import { createRoot } from 'react-dom/client'
import { ContextUsageBar } from '../../../../../src/components/reply/ContextUsageBar.tsx'
import { MessageMarkdown } from '../../../../../src/components/reply/MessageMarkdown.tsx'
import { SourcesDrawer } from '../../../../../src/components/reply/SourcesDrawer.tsx'
import { closeTopLayer } from '../../../../../src/components/widgets/layers.ts'
import { useAppStore } from '../../../../../src/store/store.ts'
import '../../../../../src/styles/index.css'

const root = document.documentElement
root.dataset.theme = 'dark'
for (const [name, value] of new URLSearchParams(location.search)) root.dataset[name] = value
addEventListener('keydown', closeTopLayer)

const shown = createRoot(document.getElementById('root')!)
const components: Record<string, ComponentType<any>> = { MessageMarkdown, SourcesDrawer, ContextUsageBar }

export const page = {
  store: useAppStore,
  /** Calls of handlers, by name. */
  calls: [] as [string, ...unknown[]][],
  /** Draws a component; properties named here as handlers note their calls. */
  show(name: string, props: object, ...handlers: string[]) {
    const noting = handlers.map((handler) => [
      handler,
      (...args: unknown[]) => void page.calls.push([handler, ...args]),
    ])
    shown.render(
      <div id="window" className="window">
        <main className="sheet" style={{ minWidth: 0 }}>
          <div id="messages" style={{ overflowY: 'auto', padding: 24 }}>
            <div style={{ maxWidth: '46rem', margin: 'auto' }}>
              {createElement(components[name], { ...props, ...Object.fromEntries(noting) })}
            </div>
          </div>
        </main>
      </div>,
    )
  },
}
Object.assign(globalThis, { page })
