import type { ToolPart } from '../../../common/chats/messages.ts'
import type { Bench } from '../../start.ts'

type Asker = Pick<Bench, 'model' | 'post' | 'ask'>

const newChat = async (asker: Asker): Promise<string> => (await asker.post('/api/chats')).id

/** All that the model is sent with a question; in a new chat unless one is given. */
export async function nextRequest(asker: Asker, question = 'Hello', chatId?: string): Promise<string> {
  let sent = ''
  asker.model.reply(({ body }) => {
    sent = body.messages.map(({ content }: { content: unknown }) => content).join('\n')
    return 'Fine.'
  })
  await asker.ask(chatId ?? (await newChat(asker)), question)
  return sent
}

/** Has the model call a tool, and gives that step. */
export async function callTool(asker: Asker, name: string, args = {}, chatId?: string): Promise<ToolPart> {
  asker.model.reply({ tools: [{ name, args }] }, 'Done.')
  const answer = await asker.ask(chatId ?? (await newChat(asker)), 'Go on')
  return answer.parts.find((part) => part.type === 'tool')!
}
