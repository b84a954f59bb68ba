import type { Bench } from '../../start.ts'
import { callTool } from '../memory/asking.ts'

/** Lets every tool that writes run without a question. */
export function allowWriting({ store }: Bench['app']): void {
  store.saveSettings({ approvalPolicy: { ...store.settings.approvalPolicy, write: 'auto' } })
}

/** Has the model make an artifact, in a new chat unless one is given. */
export async function makeArtifact(bench: Bench, args: object, chatId?: string) {
  allowWriting(bench.app)
  const chat: { id: string } = chatId ? { id: chatId } : await bench.post('/api/chats')
  const step = await callTool(bench, 'create_artifact', args, chat.id)
  return { chat, step, id: step.meta?.artifactId as string }
}
