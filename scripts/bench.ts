/**
 * `npm run bench`: how quick the program is on this machine, beside what it should be. `npm run bench answers`
 * runs one part. Close other work first: the figures are times.
 */
import { config } from '../core/config.ts'
import { print } from './bench/print.ts'

const parts: Record<string, () => Promise<void>> = {
  start: async () => (await import('./bench/start.ts')).benchStart(),
  answers: async () => (await import('./bench/answers.ts')).benchAnswers(),
  tools: async () => (await import('./bench/tools.ts')).benchTools(),
  'long-talk': async () => (await import('./bench/long-talk.ts')).benchLongTalk(),
  'first-word': async () => (await import('./bench/first-word.ts')).benchFirstWord(),
  'shared-text': async () => (await import('./bench/shared-text.ts')).benchSharedText(),
  agents: async () => (await import('./bench/agents.ts')).benchAgents(),
  tournament: async () => (await import('./bench/tournament.ts')).benchTournament(),
  'long-answer': async () => (await import('./bench/long-answer.ts')).benchLongAnswer(),
  search: async () => (await import('./bench/search.ts')).benchSearch(),
  libraries: async () => (await import('./bench/search.ts')).benchLibraries(),
  'file-names': async () => (await import('./bench/search.ts')).benchFileNames(),
  year: async () => (await import('./bench/year.ts')).benchYear(),
  'chat-list': async () => (await import('./bench/chat-list.ts')).benchChatList(),
  sheets: async () => (await import('./bench/sheets.ts')).benchSheets(),
  artifacts: async () => (await import('./bench/canvas.ts')).benchArtifacts(),
  canvas: async () => (await import('./bench/canvas.ts')).benchCanvas(),
}

// A walk over this machine's home folder would be in every figure.
config.fileIndexDelay = 24 * 60 * 60_000

print('', 'here', 'wanted')
const wanted = process.argv.slice(2)
for (const [name, run] of Object.entries(parts)) if (!wanted.length || wanted.includes(name)) await run()
process.exit()
