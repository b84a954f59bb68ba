/** The settings that the inspector shows for each type of node. */
import { createElement, Fragment, type ReactNode, useRef, useState } from 'react'
import { HOST_ONLY_GROUPS } from '../../../common/agents/agent.ts'
import { asText } from '../../../common/text.ts'
import { type CountKey, countOf, LEAST_CONTESTANTS, MOST_AGENTS } from '../../../common/workflows/counts.ts'
import { upstream } from '../../../common/workflows/graph.ts'
import {
  type Graph,
  type NodeType,
  referenceTo,
  type WorkflowNode,
  workflowToolGroups,
} from '../../../common/workflows/workflow.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import { Chips, Field, flipped, Select, textInput } from '../widgets/fields.tsx'
import { configure } from './edits.ts'

export interface NodeProps {
  graph: Graph
  node: WorkflowNode
}

const FORMATS = [
  { value: 'text', label: 'Text (chat + file)' },
  { value: 'markdown', label: 'Markdown (chat + file)' },
]

export function NodeFields({ graph, node }: NodeProps) {
  const prompt = <Prompt graph={graph} node={node} />
  const tools = <ToolGroups node={node} />
  const line = (setting: string, label: string) => <Line {...{ node, setting, label }} />
  const count = (setting: CountKey, label: string, min: number, max: number) => (
    <Count {...{ node, setting, label, min, max }} />
  )
  const fields: Record<NodeType, ReactNode[]> = {
    trigger: [line('message', 'Start message')],
    agent: [prompt, tools],
    web: [prompt, tools],
    swarm: [prompt, tools, count('count', 'Agents (count)', 1, MOST_AGENTS.swarm)],
    fanout: [
      prompt,
      tools,
      count('branchCount', 'Branches', 1, 20),
      count('agentsPerBranch', 'Agents per branch', 1, 20),
      count('bestPerBranch', 'Best per branch', 1, 50),
    ],
    tournament: [prompt, count('contestants', 'Contestants', LEAST_CONTESTANTS, MOST_AGENTS.tournament)],
    branch: [prompt, line('criteria', 'Judge criteria')],
    approval: [line('message', 'Approval message')],
    output: [prompt, <Format key="format" node={node} />],
  }
  return createElement(Fragment, null, ...fields[node.type])
}

interface SettingProps<Key = string> {
  node: WorkflowNode
  setting: Key
  label: string
}

function Line({ node, setting, label }: SettingProps) {
  return (
    <Field label={label}>
      <input
        {...textInput(asText(node.config[setting]), (text) => configure(node, setting, text))}
        dir="auto"
      />
    </Field>
  )
}

function Count({ node, setting, label, ...range }: SettingProps<CountKey> & { min: number; max: number }) {
  // An emptied field stores the default, which must not appear in front of what is typed next.
  const [typed, setTyped] = useState<string | null>(null)
  function type(text: string): void {
    setTyped(text)
    configure(node, setting, countOf({ [setting]: text }, setting))
  }
  return (
    <Field label={label} hint={setting === 'bestPerBranch' ? 'Not used: all results are merged.' : undefined}>
      <input
        {...textInput(typed ?? countOf(node.config, setting), type)}
        type="number"
        {...range}
        onBlur={() => setTyped(null)}
      />
    </Field>
  )
}

/** Ids are shown nowhere else, so each earlier node has a button that writes its reference. */
function Prompt({ graph, node }: NodeProps) {
  const area = useRef<HTMLTextAreaElement>(null)
  const wasEntered = useRef(false)
  const text = asText(node.config.prompt)
  const earlier = upstream(graph, node.id)

  function insert(reference: string): void {
    const box = area.current!
    const [from, to] = wasEntered.current
      ? [box.selectionStart, box.selectionEnd]
      : [text.length, text.length]
    // A heading of the second result would otherwise stand in the last line of the first.
    const gap = box.value.slice(0, from).endsWith('}}') ? '\n\n' : ''
    box.setRangeText(gap + reference, from, to, 'end')
    box.focus()
    configure(node, 'prompt', box.value)
  }

  return (
    <div className="field">
      <Field
        label="Prompt template"
        hint={
          <>
            Use <code>{referenceTo('nodeId')}</code> to pass a previous node's result forward.
          </>
        }
      >
        <textarea
          ref={area}
          {...textInput(text, (text) => configure(node, 'prompt', text))}
          rows={4}
          dir="auto"
          onFocus={() => {
            wasEntered.current = true
          }}
        />
      </Field>
      <div className="actions gap-1 workflows-chips note">
        {earlier.size ? 'Insert the result of' : 'Connect a node into this one to insert its result.'}
        {graph.nodes
          .filter(({ id }) => earlier.has(id))
          .map(({ id, label }) => (
            <button
              key={id}
              type="button"
              className="chip"
              aria-label={`Insert the result of ${label}`}
              title={referenceTo(id)}
              onClick={() => insert(referenceTo(id))}
            >
              {label}
            </button>
          ))}
      </div>
    </div>
  )
}

function ToolGroups({ node }: { node: WorkflowNode }) {
  const isLimited = useAppStore((state) => isLimitedWebUser(state.web))
  const offered = workflowToolGroups.filter((group) => !(isLimited && HOST_ONLY_GROUPS.includes(group)))
  const own = Array.isArray(node.config.tools) ? (node.config.tools as string[]) : undefined
  const chosen = own ?? ['web']
  return (
    // biome-ignore lint/a11y/useSemanticElements: these are buttons, not fields
    <div className="field" role="group" aria-label="Tool groups">
      Tool groups
      <div className="actions gap-1 workflows-chips">
        <Chips
          options={offered}
          chosen={chosen}
          // What stands there until somebody chooses is no choice of theirs.
          onPress={(group) =>
            configure(node, 'tools', own || group === 'web' ? flipped(chosen, group) : [group])
          }
        />
      </div>
      {node.type === 'web' && (
        <small>Web Research always works with web alone; an Agent can use the others.</small>
      )}
    </div>
  )
}

function Format({ node }: { node: WorkflowNode }) {
  return (
    <Field label="Output format" hint="Either way the text is posted as it is, and saved as a .md file.">
      <Select
        value={asText(node.config.format) || 'text'}
        options={FORMATS}
        onChange={(format) => configure(node, 'format', format)}
      />
    </Field>
  )
}
