import { sharedWords, subjectWords, WRITE } from '../../common/everyday-words.ts'
import { namesOf, type PromptTemplate } from '../../common/prompt-library/template.ts'
import { placeholderOf } from '../../common/prompt-library/variables.ts'

/** One word in common is chance. */
const LEAST_MATCH = 2
/** Characters of a body that go along; each question would cost them. */
const BODY_SHOWN = 400

const INTRODUCTION =
  'Saved templates that match this request. Use prompt_library to search and prompt_template_use to render one with values.'

/**
 * By title, shortcut and tags; best first. The title itself has to fit, since tags such as "food" go with too much,
 * unless there is no other word in the request.
 */
export function matchTemplates(templates: PromptTemplate[], request: string): PromptTemplate[] {
  const wanted = subjectWords(request)
  const scoreOf = (template: PromptTemplate) => {
    const title = subjectWords(template.title).difference(subjectWords(WRITE))
    const score = sharedWords(subjectWords(namesOf(template)), wanted)
    const isTitle = sharedWords(title, wanted) >= Math.min(LEAST_MATCH, sharedWords(title, title))
    return isTitle || score === sharedWords(wanted, wanted) ? score : 0
  }
  return templates
    .map((template) => ({ template, score: scoreOf(template) }))
    .filter(({ score }) => score >= LEAST_MATCH)
    .sort((a, b) => b.score - a.score || b.template.uses - a.template.uses)
    .map(({ template }) => template)
}

export function promptLibraryBlock(templates: PromptTemplate[]): string {
  if (!templates.length) return ''
  return `\n\n## Prompt library matches\n${INTRODUCTION}\n\n${templates.map(formatTemplate).join('\n\n')}`
}

function formatTemplate(template: PromptTemplate): string {
  const { id, title, shortcut, revision, uses, scope, projectId, starterMode, variables, body } = template
  const facts = [projectId && `, project ${projectId}`, starterMode !== 'chat' && `, starter: ${starterMode}`]
  return [
    `### ${title}${shortcut && ` (/${shortcut})`} [id ${id}, v${revision}${uses ? `, used ${uses}x` : ''}]`,
    `Scope: ${scope}${facts.filter(Boolean).join('')}`,
    `Variables: ${variables.map(placeholderOf).join(', ') || 'none'}`,
    beginningOf(body),
  ].join('\n')
}

const beginningOf = (body: string) =>
  body.length > BODY_SHOWN
    ? `${body.slice(0, BODY_SHOWN)}…\n[${body.length - BODY_SHOWN} more characters: prompt_template_use gives the whole text]`
    : body
