import type { FakeToolCall } from './model-server.ts'

const record = ({ name, args = {} }: FakeToolCall, key = 'arguments') => JSON.stringify({ name, [key]: args })

const marked = ({ name, args = {} }: FakeToolCall) =>
  [
    `<function=${name}>`,
    ...Object.entries(args).map(([key, value]) => `<parameter=${key}>\n${value}\n</parameter>`),
    '</function>',
  ].join('\n')

/** How small models write their tool calls where their server does not read them out of the text. */
export const WRITTEN_CALLS = {
  bare: (calls: FakeToolCall[]) => calls.map((call) => record(call)).join('\n'),
  joined: (calls: FakeToolCall[]) => calls.map((call) => record(call)).join(''),
  parameters: (calls: FakeToolCall[]) => calls.map((call) => record(call, 'parameters')).join('\n'),
  list: (calls: FakeToolCall[]) => `[${calls.map((call) => record(call)).join(', ')}]`,
  fenced: (calls: FakeToolCall[]) => `\`\`\`json\n${calls.map((call) => record(call)).join('\n')}\n\`\`\``,
  fencedEach: (calls: FakeToolCall[]) =>
    calls.map((call) => `\`\`\`json\n${record(call)}\n\`\`\``).join('\n\n'),
  withCommas: (calls: FakeToolCall[]) => calls.map((call) => record(call)).join(',\n'),
  amongTools: (calls: FakeToolCall[]) => `<tools>\n${calls.map((call) => record(call)).join('\n')}\n</tools>`,
  tagged: (calls: FakeToolCall[]) =>
    calls.map((call) => `<tool_call>\n${record(call)}\n</tool_call>`).join('\n'),
  marked: (calls: FakeToolCall[]) => calls.map(marked).join('\n'),
  markedAndTagClosed: (calls: FakeToolCall[]) =>
    calls.map((call) => `${marked(call)}\n</tool_call>`).join('\n'),
  markedAndTagged: (calls: FakeToolCall[]) =>
    calls.map((call) => `<tool_call>\n${marked(call)}\n</tool_call>`).join('\n'),
}
