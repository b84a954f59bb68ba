import { lines, paragraphs } from '../../common/text.ts'
import { hasOwnHosts, testerUrl } from './addresses.ts'
import type { FocusGroupLogin, FocusGroupPersona, FocusGroupRun } from './run.ts'

const FORMAT = `Final report (markdown):
## Persona (one line)
## What I did (short numbered steps)
## Bugs (each: page, steps, expected, actual, severity 1-5, and whether it happened again when you tried once more)
## Confusing, slow or hard to read (each: page, what, why it matters to me)
## Missing for my job
## Top 3 fixes I want (most important first)
## Scores: ease of use 1-10, would use it daily yes/no, one-sentence verdict`

const MATERIAL_RULES = [
  'Judge only what is there; invent no features or pages.',
  "Stay in character, at your persona's pace, skill and reading level.",
]

const webRules = (address: string, maxSteps: number) => [
  `Test only ${new URL(address).origin} and never open another site.`,
  'Never use real accounts, make payments or message real people.',
  'Use only the browser tools.',
  "Stay in character, and judge at your persona's pace and skill.",
  'If you are signed out, sign in again.',
  "Never delete other people's data or change their passwords; normal edits, new records and test data are fine.",
  'Browser automation can misfire. When a click seems to do nothing, a sign-in seems to fail silently, or a value or date vanishes, take a fresh snapshot and retry once before you report it, and say whether it happened again.',
  `Work through your tasks, then write the report. Use at most about ${maxSteps} browser steps.`,
]

export const loginOf = ({ logins }: FocusGroupRun, { login }: FocusGroupPersona) =>
  login === null ? undefined : logins[login]

export function testerTask(run: FocusGroupRun, tester: FocusGroupPersona, position: number): string {
  const { count, audience, goal, maxSteps, instructions, cp } = run
  const address = testerUrl(run, position)
  const rules = [...(address ? webRules(address, maxSteps) : MATERIAL_RULES), instructions].filter(Boolean)
  const onPhone = ' You use a phone: judge everything as on a small phone screen.'
  return paragraphs(
    `You are tester ${position + 1} of ${count} in a focus group${audience && ` for ${audience}`}. Today is ${cp.today}.`,
    `Your persona: ${tester.role}. ${tester.persona}${tester.device === 'phone' ? onPhone : ''}`,
    goal && `What the focus group wants to find out: ${goal}`,
    address
      ? `Open ${address}${hasOwnHosts(run) ? ' (this address is yours alone)' : ''}.${signIn(loginOf(run, tester))}`
      : material(run),
    `Your tasks: ${tester.tasks}`,
    lines('Rules:', ...rules.map((rule) => `- ${rule}`)),
    !address && 'In the report, "page" means the page, section or screen of what you reviewed.',
    FORMAT,
  )
}

function signIn(login: FocusGroupLogin | undefined): string {
  if (!login) return ''
  const { username, role, vaultPath } = login
  const password = ` Fill the password only with browser_fill_secret, with vault_path "${vaultPath}"; never type a password yourself.`
  return ` Sign in as ${username || `the test account of the role ${role}`}.${vaultPath && password}`
}

const material = ({ target, cp }: FocusGroupRun) =>
  lines(
    `What you are reacting to: ${target}`,
    cp.attachments.length > 0 && 'The attached files show it; read them as your persona would.',
  )
