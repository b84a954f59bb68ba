import type { Guidance } from './guidance.ts'

/** Guidance that the desktop and organisations give in the same words. */

/** Holds as long as the settings name the default model for agents. */
export const DEFAULT_AGENTS =
  'Background agents run on OpenRouter, always on Divazud Adevo (free, the full 1M-token context, maximum reasoning; it sees images, PDF, audio and video).'

export const AGENTS = `${DEFAULT_AGENTS} The user watches them in the Agents panel, and any number may run at once.`

export const SWARM = [
  'For more than about 10 agents, or whenever the user says swarm, make one {spawn_swarm} call with `count` exactly the number asked for (2500 means 2500) and a full `goal`: never write the agents out one by one, never start fewer, never split one request into several swarms.',
  '{spawn_swarm} returns at once and the combined answer is posted later: say that it is running and how many agents started, then stop.',
  '{spawn_agents} suits a few hand-written tasks; it waits and returns the combined answer.',
]

export const ARTIFACTS: Guidance = {
  label: 'Artifacts',
  tools: 'create_artifact edit_artifact',
  text: [
    'A live HTML app beside the chat, with preview, code editor and console. Prefer it over pasted static code when the user wants to try something.',
  ],
  brief: [],
}

export const DIAGRAMS =
  'For flows, sequences and architecture write a `mermaid` fence (flowchart or sequenceDiagram). For numbers write a `vegalite` fence with valid strict JSON (Vega-Lite version 5; one bar, line, area or point mark; x, y and color; inline data values, without transforms; at most 8 nodes per depth and at most 200 points) and a short data table beside it.'

export const CHARTS: Guidance = {
  label: 'Diagrams and charts',
  text: [DIAGRAMS, 'Keep them simple enough to render inline.'],
  brief: [
    'For a flow write a `mermaid` fence; for a chart a `vegalite` fence with strict JSON (one bar, line, area or point mark; x and y; inline values), and the numbers beside it.',
  ],
}

/** How to work an app or a game on a PC. */
export const WORKING_APPS = [
  'Work in a loop: take a screenshot, act with {pc_input} with `window` set to part of the title, take a screenshot again.',
  'When a step with {pc_input} fails, try other ways (keyboard instead of mouse, refocus the window, wait out loading screens, close pop-ups and update notices, borderless mode when screenshots come back black), up to about 8 tries per step, before you report what blocked it. Do not stop to ask in the middle of the task.',
]

export const appLoop = (launch: string) => [`Start apps and games with ${launch}.`, ...WORKING_APPS]

export const SCHEDULE_TOOLS =
  'schedule_create schedule_list schedule_update schedule_delete schedule_pause schedule_run_now'

export const DOING =
  'Prefer doing over explaining. After tool work, answer in plain, conversational words: what you found and what it means. Do not list tool names or narrate calls; the app shows each step.'

export const STYLE =
  'Answer in clear, well-structured Markdown. Be direct. Asked to read aloud, write out the whole text: "Read reply aloud" below it reads it.'
