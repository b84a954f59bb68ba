/** A mode is asked for by the phrase that a message begins with; nothing else marks it. */
const modeStarters: Record<string, string> = {
  chat: '',
  swarm: 'Start a swarm: ',
  fanout: 'Fan out: ',
  tournament: 'Run a tournament: ',
  deep_research: 'Deep research: ',
  focus: 'Run a focus group: ',
  verify_answers: 'Verify: ',
  verify: 'Verify: ',
  workflow: 'Build a workflow: ',
  bid_pack: 'Bid pack: ',
  tutor: 'Tutor: ',
}

const bare = (id: string) => id.toLowerCase().replace(/[^a-z0-9]/g, '')

/** Also for "Deep Research" and "bid-pack"; empty for what is no mode. */
export const starterForMode = (id?: string | null): string =>
  Object.entries(modeStarters).find(([mode]) => bare(mode) === bare(id ?? ''))?.[1] ?? ''
