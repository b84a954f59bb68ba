/** Characters. */
export const DIFF_LIMIT = 60_000
const CANDIDATES_LIMIT = 40_000

interface Lens {
  label: string
  focus: string
}

export const LENSES: Lens[] = [
  {
    label: 'Correctness',
    focus: 'logic errors, wrong conditions, missing error handling, broken contracts and API misuse',
  },
  {
    label: 'Security',
    focus:
      'injection, XSS, auth bypass, secret leaks, unsafe deserialization, SSRF and broken access control',
  },
  {
    label: 'Edge cases',
    focus:
      'null/empty/zero handling, off-by-one, race conditions, pagination, overflow, and untested branches',
  },
]

export const lensPrompt = ({ label, focus }: Lens, title: string, diff: string) =>
  `You are a code-review lens agent (${label}) reviewing a pull request. Focus only on: ${focus}.
PR: ${title || 'pull request'}

Diff (capped):
${diff.slice(0, DIFF_LIMIT)}

Reply with ONLY a JSON array of findings: [{"file":"path","line":123,"severity":"critical|high|medium|low","title":"short","message":"why it matters","suggestion":"optional patch or fix"}]. Use only file:line positions that appear in the diff. If none, reply [].`

export const verifierPrompt = (title: string, candidates: unknown[]) =>
  `You are a verifier/reconciler for a PR review. PR: ${title || 'pull request'}
Candidate findings:
${JSON.stringify(candidates).slice(0, CANDIDATES_LIMIT)}

Deduplicate, drop duplicates, false positives and anything not in the diff, and rank by severity (critical first). Reply with ONLY a JSON array in the same shape, ranked.`
