import { useState } from 'react'
import { excerpt } from '../../../common/text.ts'
import './activity.css'

interface AgentTask {
  text: string
  attachments?: { name: string }[]
}

const SHOWN = 1200

/** What an agent was asked to do, at the top of its transcript. */
export function AgentTaskBlock({ part: { text, attachments = [] } }: { part: AgentTask }) {
  const [isWhole, setWhole] = useState(false)
  const size = Math.round(text.length / 1000)
  return (
    <section className="notice activity-agent-task">
      <h4>Task</h4>
      <p>
        {isWhole ? text : excerpt(text, 0, SHOWN)}{' '}
        {text.length > SHOWN && (
          <button type="button" className="link" aria-expanded={isWhole} onClick={() => setWhole(!isWhole)}>
            {isWhole ? 'show less' : `show all (${size}k characters)`}
          </button>
        )}
      </p>
      {attachments.length > 0 && <small>Files: {attachments.map(({ name }) => name).join(', ')}</small>}
    </section>
  )
}
