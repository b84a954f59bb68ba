import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import type { Agent, AgentStatus } from '../../../common/agents/agent.ts'
import type { AssistantMessage } from '../../../common/chats/messages.ts'
import type { Client } from '../../client.ts'
import type { ReceivedRequest } from '../../fakes/http-server.ts'
import type { ModelServer, Reply, Script } from '../../fakes/model-server.ts'
import { freshFolder } from '../../start.ts'

/** Gives the test a home of its own, and tells where its downloads land. */
export async function ownDownloads(): Promise<string> {
  const home = await freshFolder()
  vi.stubEnv('HOME', home)
  vi.stubEnv('USERPROFILE', home)
  onTestFinished(() => void vi.unstubAllEnvs())
  return join(home, 'Downloads')
}

const textOf = ({ content }: { content: string | { text?: string }[] }) =>
  typeof content === 'string' ? content : content.map(({ text }) => text ?? '').join('\n')

/** The first thing that was said to the model, without the time. */
export const taskOf = ({ body }: ReceivedRequest) =>
  textOf(body.messages.find(({ role }: { role: string }) => role === 'user')).replace(
    /\n\n\[Local time: .*\]$/,
    '',
  )

/** What followed the task, as "role: text". */
export const tailOf = ({ body }: ReceivedRequest): string[] =>
  body.messages
    .slice(2)
    .map((message: any) => `${message.role}: ${textOf(message).replace(/\n\n\[Local time.*/, '')}`)

export const toolsOf = ({ body }: ReceivedRequest): string[] =>
  (body.tools ?? []).map((tool: any) => tool.function.name)

export const isMerge = (call: ReceivedRequest) => taskOf(call).includes('\n# Reports\n')
export const isPlanning = (call: ReceivedRequest) => taskOf(call).startsWith('You are planning')

/** Holds the answers to agents back until the test lets them go, by their tasks. Merges are answered at once. */
export function holdAnswers(model: ModelServer) {
  const held = new Map<string, (reply: Reply) => void>()
  const script: Script = (call) =>
    isMerge(call) ? 'Merged.' : new Promise<Reply>((answer) => held.set(taskOf(call), answer))
  model.answer = script
  return {
    /** Waits until the model has been asked about all of these tasks. */
    asked: (...tasks: string[]) => vi.waitUntil(() => tasks.every((task) => held.has(task))),
    async answer(task: string, reply: Reply = `Report on ${task}`): Promise<void> {
      const answer = await vi.waitUntil(() => held.get(task))
      held.delete(task)
      answer(reply)
    },
  }
}

export const startAgent = (client: Client, task: string, more = {}): Promise<Agent> =>
  client.post('/api/agents', { name: task.slice(0, 20), task, ...more })

export async function startSwarm(client: Client, tasks: string[], more = {}): Promise<string> {
  const agents = tasks.map((task) => ({ name: task, task }))
  return (await client.post('/api/swarms', { name: 'Crew', agents, ...more })).swarmId
}

/** The agent, once it has this status. */
export const reaches = (client: Client, id: string, status: AgentStatus): Promise<Agent> =>
  vi.waitUntil(async () => {
    const agent: Agent = await client.get(`/api/agents/${id}`)
    return agent.status === status && agent
  })

/** All agents, the oldest first. */
export const allAgents = async (client: Client): Promise<Agent[]> =>
  (await client.get('/api/agents')).reverse()

export const statuses = async (client: Client) => (await allAgents(client)).map(({ status }) => status)

export async function swarmNote(client: Client): Promise<string> {
  const { message } = await client.event('chat.message', ({ message }) => message.source === 'swarm')
  return answerText(message as AssistantMessage)
}

const answerText = ({ parts }: AssistantMessage) =>
  parts.map((part) => (part.type === 'text' ? part.text : '')).join('')

export function jobsIn(dir: string): Record<string, unknown> {
  const file = join(dir, 'swarm-jobs.json')
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}
}

export const numbered = (count: number) => Array.from({ length: count }, (_, index) => `Task ${index + 1}`)
