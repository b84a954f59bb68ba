/** What the system prompt says about one family of tools. */
export interface Guidance {
  label: string
  /** Named behind the label as far as a request carries them. "daduv__" stands for all that begin so. */
  tools?: string
  /** Sentences. One that names a tool in braces is left out when the request lacks that tool. */
  text: string[]
  /** What a model of this PC reads instead: it reads slowly. Without a sentence, its short definitions say enough. */
  brief?: string[]
}

const TOOL = /\{(\w+)\}/g

/** One line for each family that the request carries, naming only tools that it carries. */
export function guidanceLines(guidance: Guidance[], tools: Set<string>, isBrief = false): string[] {
  return guidance.flatMap(({ label, tools: family = '', brief, text: whole }) => {
    const text = (isBrief && brief) || whole
    const carried = family.split(' ').filter((name) => name && isCarried(name, tools))
    const words = carriedText(text, tools)
    if ((family && !carried.length) || (isBrief && !words)) return []
    // A model that reads slowly finds the names in its definitions alone.
    const names = carried.length && !isBrief ? ` (${carried.map((name) => `\`${name}\``).join(', ')})` : ''
    return `- ${label}${names}: ${words}`
  })
}

/** The sentences that name no tool which the request lacks. */
export function carriedText(sentences: string[], tools: Set<string>): string {
  return sentences
    .filter((sentence) => [...sentence.matchAll(TOOL)].every(([, name]) => isCarried(name, tools)))
    .join(' ')
    .replace(TOOL, '`$1`')
}

function isCarried(name: string, tools: Set<string>): boolean {
  if (!name.endsWith('__')) return tools.has(name)
  for (const tool of tools) if (tool.startsWith(name)) return true
  return false
}
