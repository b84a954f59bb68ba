/** One piece of an answer as model servers stream it. */
export const chunk = (content: string) =>
  `data: ${JSON.stringify({ id: 'gen-1', object: 'chat.completion.chunk', model: 'm', choices: [{ index: 0, delta: { role: 'assistant', content }, finish_reason: null }] })}\n\n`

export const END = 'data: [DONE]\n\n'
