/** Whether a model of this PC has the right tool at hand when it first reads a plain request. */
import type { Chat } from '../../common/chats/chats.ts'
import type { UserMessage } from '../../common/chats/messages.ts'
import { wantedTools } from '../../core/chats/wanted-tools.ts'
import { talkWith, user } from '../../test/core/context/talk.ts'
import { print } from './print.ts'
import { REQUESTS } from './requests.ts'

const WINDOWS = [4096, 8192, 16_384]

export async function benchTools(): Promise<void> {
  for (const [language, requests] of Object.entries(REQUESTS)) {
    for (const size of WINDOWS) {
      const missed: string[] = []
      for (const [text, tools] of requests) if (!(await hasTool(text, tools, size))) missed.push(text)
      const found = `${requests.length - missed.length} of ${requests.length}`
      print(
        `Right tool at hand, ${size / 1024}k, ${language}`,
        found,
        `${requests.length * 0.85} of ${requests.length}`,
      )
      for (const text of missed) print(`  not for "${text}"`, '', '')
    }
  }
}

async function hasTool(text: string, fitting: string, size: number): Promise<boolean> {
  const { talk, next } = talkWith({ size, messages: [user(text)] })
  talk.tools = talk.app.tools.forMain()
  const message = { role: 'user', text, attachments: [] } as Partial<UserMessage> as UserMessage
  talk.wanted = wantedTools({} as Chat, [message], talk.tools)
  const { tools } = await next()
  return tools.some((tool) => fitting.split(' ').includes(tool.function.name))
}
