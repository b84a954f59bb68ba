/** What the models and agents of a fan-out are asked to do. */
import { readingTools } from '../agents/tool-lists.ts'
import { inParts } from '../studies/condense.ts'
import type { StageSpec } from '../studies/stage.ts'
import { LENSES } from './council.ts'
import { countPicks, outputFile } from './output.ts'
import type { FanOutRun, Item } from './run.ts'

/** A council member picks so many times as many items as are kept. */
const OVERPICK = 1.5
/** Characters of a council member's task around its items. */
const COUNCIL_TASK = 1500

export const splitPrompt = ({ goal, branchCount }: FanOutRun) =>
  `Split this goal into ${branchCount} distinct, non-overlapping branches that together cover all of it.
Goal: ${goal}
Reply with only JSON: [{"name": "3-8 words", "goal": "one sentence: what this branch must find or produce"}]`

export function engineerSpecs({ name, goal, engineers, agentsPerBranch, cp }: FanOutRun): StageSpec[] {
  const prompts = Math.ceil(agentsPerBranch / engineers) + 1
  return cp.branches!.flatMap((branch, b, { length: branches }) =>
    Array.from({ length: engineers }, (_, j) => ({
      name: `PE ${b + 1}.${j + 1} ${branch.name}`,
      allow: ['web_search'],
      maxSteps: 4,
      task: `You are prompt engineer ${j + 1} of ${engineers} for branch ${b + 1} of ${branches} in the fan out "${name}". Today is ${cp.today}.
Overall goal: ${goal}
This branch: ${branch.name}. ${branch.goal}

Write ${prompts} research prompts. Each one goes to a separate research agent that has web_search and web_fetch (about 4 of each). Make them clearly different from each other and from what the other ${engineers - 1} engineers on this branch will likely write (prompt engineer ${j + 1} should take an unusual angle), specific, and answerable from public web sources. Say exactly what to look for and what evidence to bring back (links, dates, numbers). Never ask an agent to log in, buy anything, fill forms or collect information about private people.
You may run 1-2 web searches first so the prompts are current.

Return ONLY JSON: {"prompts":[{"focus": "<= 8 words", "prompt": "60-180 words"}]}`,
    })),
  )
}

const AGAIN = '\n\nAnother agent has this same assignment; find different items than the most obvious ones.'

export function researcherSpecs(run: FanOutRun): StageSpec[] {
  const { name, goal, cp } = run
  const rules = researchRules(run)
  return cp.branches!.flatMap((branch, b) =>
    cp.picked![b].map(({ focus, prompt, again }, i) => ({
      name: `R ${b + 1}.${i + 1} ${focus}`,
      ...readingTools(undefined, run.contextPaths.length > 0),
      maxSteps: 10,
      attachments: cp.attachments,
      task: `You are a research agent in the fan out "${name}". Today is ${cp.today}.
Overall goal: ${goal}
Branch: ${branch.name}. ${branch.goal}

Your assignment (written by a prompt engineer):
${prompt}${again ? AGAIN : ''}

${rules}`,
    })),
  )
}

function researchRules({ instructions, itemFields, cp }: FanOutRun): string {
  const context = cp.attachments ? '; the attached context is your main source, cite file paths' : ''
  return `Rules:
- Use web_search (at most 4) and web_fetch (at most 4)${context}. Public sources only. Never log in, buy anything, fill forms or collect information about private people.
- Every item needs a real source you actually saw and its date. Never invent URLs, numbers, prices, names or quotes.${instructions && `\n- ${instructions}`}

Return ONLY JSON: {"items":[3 to 6 items]} where each item is ${itemShape(itemFields)}`
}

const itemShape = (itemFields: string) =>
  `{"title": "<= 100 chars", "summary": "1-2 sentences", "details": "the specifics: numbers, steps, names", "sourceUrl": "https://... a real page you saw", "sourceName": "", "seenDate": "YYYY-MM-DD (published or updated; the date you saw it if the page shows none)", "confidence": 1-5${itemFields && `, plus: ${itemFields}`}}`

/** What the members of a council are given one after the other: a small model has no room for all items at once. */
export const ballotParts = (items: Item[], room: number): string[][] =>
  inParts(
    items.map((item, id) => JSON.stringify(withPosition(item, id))),
    room - COUNCIL_TASK,
  )

/** Only for branches in which something was found: there is nothing else to vote on. */
export function councilSpecs({ name, goal, bestPerBranch, cp }: FanOutRun, room: number): StageSpec[] {
  return cp.branches!.flatMap((branch, b) => {
    const parts = ballotParts(cp.items![b], room)
    const picks = Math.ceil((bestPerBranch * OVERPICK) / parts.length)
    return LENSES.flatMap((lens) =>
      parts.map((listed, part) => ({
        name: `Council ${b + 1}${parts.length > 1 ? `.${part + 1}` : ''} ${lens.name}: ${branch.name}`,
        allow: [],
        maxSteps: 2,
        task: `You sit on the council for branch "${branch.name}" of the fan out "${name}". Today is ${cp.today}.
Overall goal: ${goal}
Branch goal: ${branch.goal}
Your lens: ${lens.description}.

Below are ${listed.length} items from the research agents, each with an id. Pick the ${picks} best through your lens. Give each a score from 1 to 10 and one short reason. If other items say the same thing, list their ids in duplicates. Skip anything without a real source, anything invented, stale or off-goal.

Return ONLY JSON: {"picks":[{"id": number, "score": 1-10, "why": "short", "duplicates": [ids]}]}

# Items
[${listed.join(',')}]`,
      })),
    )
  })
}

/** Votes name positions: with an `id` that a researcher made up they would go to another item. */
const withPosition = ({ id: _own, ...fields }: Item, id: number) => ({ id, ...fields })

export const mergeTask = ({ name, goal, cp }: FanOutRun, best: string) =>
  `Write the final report for the fan out "${name}". Today is ${cp.today}.
Goal: ${goal}
${cp.best!.length} branches; the council picked the best items in each (votes = how many of 3 council members picked it).

Write markdown with: ## Answer (the merged deliverable, usable on its own, highlights from every branch), ## Themes across branches, ## Top picks per branch (title, one line, source link, date), ## Gaps and next steps. Use only what the items say; do not invent anything.

# Best items
${best}`

export const summaryTask = ({ name, goal, cp }: FanOutRun, items: string) =>
  `Sum up these items of the fan out "${name}" for its final report, whose writer has no room for all of them as they are. Today is ${cp.today}.
Goal: ${goal}

Keep of every item its branch, title, the one thing that matters most, source link, date and votes. Invent nothing. Reply with the summary alone.

# Items
${items}`

export function deployPlanPrompt(run: FanOutRun): string {
  const names = run.cp.branches!.map(({ name }) => name)
  return `A fan out just finished. Its results are saved in ${outputFile(run, 'results.json')} (${countPicks(run)} best items across ${names.length} branches: ${names.join('; ')}).
The user asked for this deploy step: ${run.deploy}

Write a short, plain-English summary (at most 12 lines) of exactly what the deploy step will do if the user approves: what will be changed or published, where, how many items, and anything that can't be undone. No markdown headings.`
}

export const deployTask = (run: FanOutRun) =>
  `Deploy the results of the fan out "${run.name}". The user approved this plan:
${run.cp.plan}

Their instructions: ${run.deploy}

The results are in ${outputFile(run, 'results.json')} (best items per branch) and ${outputFile(run, 'report.md')}. Do exactly what the approved plan says and nothing more. Stop and report if something fails or would go beyond the plan. Finish with what you deployed, where, and how to check it.`
