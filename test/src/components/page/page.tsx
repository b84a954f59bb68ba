/** Every widget in every state, with real texts: to look at, and to press in tests. */
import {
  Archive,
  ArrowRight,
  Bot,
  ChevronDown,
  Copy,
  MessageSquare,
  Pin,
  Plus,
  Settings,
  Trash2,
} from 'lucide-react'
import { useState } from 'react'
import { createRoot } from 'react-dom/client'
import { ActionButton, IconButton } from '../../../../src/components/widgets/buttons.tsx'
import { Field, inputClass, Select, Switcher, SwitchRow } from '../../../../src/components/widgets/fields.tsx'
import { closeTopLayer, useEscape } from '../../../../src/components/widgets/layers.ts'
import { ModalDialog } from '../../../../src/components/widgets/ModalDialog.tsx'
import { Badge, Kbd, Meter, Spinner, StatusDot } from '../../../../src/components/widgets/marks.tsx'
import { Popover } from '../../../../src/components/widgets/Popover.tsx'
import '../../../../src/styles/index.css'

const root = document.documentElement
root.dataset.theme = 'dark'
for (const [name, value] of new URLSearchParams(location.search)) {
  if (name === 'scale') root.style.setProperty('--font-scale', value)
  else if (name === 'dir') root.dir = value
  else root.dataset[name] = value
}
addEventListener('keydown', closeTopLayer)

function Buttons() {
  return (
    <section className="section">
      <h3>Buttons</h3>
      {(['sm', 'md', 'lg'] as const).map((size) => (
        <div key={size} className="actions">
          <ActionButton size={size} variant="primary" icon={Plus}>
            Allow
          </ActionButton>
          <ActionButton size={size}>Trust tool</ActionButton>
          <ActionButton size={size} variant="danger">
            Deny
          </ActionButton>
          <ActionButton size={size} variant="ok">
            Approve all 5
          </ActionButton>
          <ActionButton size={size} variant="soft" icon={Plus}>
            New chat
          </ActionButton>
          <ActionButton size={size} variant="ghost" icon={Copy}>
            Copy code
          </ActionButton>
        </div>
      ))}
      <div className="actions">
        <ActionButton variant="primary" disabled>
          Send
        </ActionButton>
        <ActionButton disabled>Save draft as template</ActionButton>
        <IconButton icon={Settings} label="Settings" />
        <IconButton icon={Bot} label="Agents" active />
        <IconButton icon={Trash2} label="Delete" disabled />
        <IconButton icon={ArrowRight} label="Next" className="flip" />
      </div>
    </section>
  )
}

function Marks() {
  return (
    <section className="section">
      <h3>Marks</h3>
      <div className="actions">
        {(['muted', 'accent', 'ok', 'warn', 'bad', 'cyan'] as const).map((tone) => (
          <Badge key={tone} tone={tone}>
            {tone}
          </Badge>
        ))}
        <Badge tone="accent">
          <StatusDot tone="busy" pulse /> 6 working
        </Badge>
        <Kbd>Ctrl Shift O</Kbd>
        <Spinner /> Saving…
      </div>
      <div className="actions">
        {(['ok', 'warn', 'bad', 'off', 'busy'] as const).map((tone) => (
          <span key={tone} className="actions">
            <StatusDot tone={tone} /> {tone}
          </span>
        ))}
      </div>
      <Meter value={0.58} label="58% of agents finished" />
      <Meter value={0.9} tone="warn" label="90% of the budget used" />
    </section>
  )
}

const THEMES = [
  { value: 'dark', label: 'Dark' },
  { value: 'light', label: 'Light' },
  { value: 'system', label: 'Match the system' },
]

const VIEWS = [
  { value: 'list', label: 'List' },
  { value: 'graph', label: 'Graph' },
]

function Fields() {
  const [theme, setTheme] = useState('dark')
  const [view, setView] = useState('list')
  const [aloud, setAloud] = useState<boolean>()
  return (
    <section className="section">
      <h3>Fields</h3>
      <div className="columns">
        <Field label="Theme" hint="Takes effect at once.">
          <Select value={theme} onChange={setTheme} options={THEMES} />
        </Field>
        <Field label="Name">
          <input className={inputClass} placeholder="e.g. Workshop" />
        </Field>
        <Field label="Text size (100%)">
          <input type="range" min="0.85" max="1.5" step="0.05" defaultValue="1" />
        </Field>
      </div>
      <SwitchRow
        checked={aloud}
        onChange={setAloud}
        label="Read replies aloud"
        description="Speaks each finished answer with the system voice."
      />
      <SwitchRow checked onChange={() => {}} label="Tools on by default" />
      <Field label="Custom instructions">
        <textarea
          className={inputClass}
          rows={3}
          placeholder="e.g. I run a small repair shop. Keep answers short."
        />
      </Field>
      <div className="actions">
        <label className="check">
          <input type="checkbox" defaultChecked /> Verify
        </label>
        <Switcher value={view} onChange={setView} options={VIEWS} label="Swarm view" />
      </div>
    </section>
  )
}

function Lists() {
  return (
    <section className="section">
      <h3>Lists</h3>
      <div className="card">
        <button type="button" className="row" aria-current="true">
          <MessageSquare /> <span>Backup drives before the move</span> <small>18.4k</small>
        </button>
        <button type="button" className="row">
          <MessageSquare /> <span>Three quotes for the heat pump</span> <small>41.0k</small>
        </button>
      </div>
      <p className="notice" data-tone="bad">
        The service did not answer in time. Your prompt and files are kept.
      </p>
      <p className="notice">Each session keeps its own sign-ins. Open one to watch it.</p>
      <p className="empty">No chats yet. Start one below and it will show up here to resume.</p>
    </section>
  )
}

function Dialogs() {
  const [isOpen, setOpen] = useState(false)
  const [isAsking, setAsking] = useState(false)
  const [isEditing, setEditing] = useState(false)
  useEscape(isEditing, () => setEditing(false))
  return (
    <section className="section">
      <h3>Dialogs</h3>
      <div className="actions">
        <ActionButton onClick={() => setOpen(true)}>Edit project</ActionButton>
        <Popover button={<ActionButton icon={ChevronDown}>Organize chat</ActionButton>} label="Organize chat">
          {(close) => (
            <>
              <button type="button" className="row" onClick={close}>
                <Pin /> <span>Pin</span>
              </button>
              <button type="button" className="row" onClick={close}>
                <Archive /> <span>Archive</span>
              </button>
            </>
          )}
        </Popover>
      </div>
      <ModalDialog open={isOpen} onClose={() => setOpen(false)} title="Edit project">
        <Field label="Name">
          <input className={inputClass} autoFocus defaultValue="Flat on the harbour" />
        </Field>
        {isEditing && <p>Editing the note</p>}
        <div className="actions end">
          <ActionButton onClick={() => setEditing(true)}>Edit note</ActionButton>
          <ActionButton variant="danger" onClick={() => setAsking(true)}>
            Delete
          </ActionButton>
          <ActionButton variant="primary">Save</ActionButton>
        </div>
      </ModalDialog>
      <ModalDialog open={isAsking} onClose={() => setAsking(false)} title="Delete this project?">
        <p>Its 12 chats stay in the chat list.</p>
        <div className="actions end">
          <ActionButton onClick={() => setAsking(false)}>Keep</ActionButton>
          <ActionButton variant="primary">Delete</ActionButton>
        </div>
      </ModalDialog>
    </section>
  )
}

createRoot(document.getElementById('root')!).render(
  <div id="window" className="frame-window" style={{ background: 'var(--page)' }}>
    <div style={{ overflowY: 'auto', padding: '0 24px' }}>
      <Buttons />
      <Marks />
      <Fields />
      <Lists />
      <Dialogs />
    </div>
  </div>,
)
