import type { ToolDefinition } from '../../common/tools.ts'
import { fields } from './arguments.ts'

/** A parameter with "?" may be left out. Small models forget what they may leave out, so few have one. */
type Brief = [name: string, parameters: string, about: string]

/**
 * The tools that people need every day, the most needed first, so that a model with a small window has the right one at
 * its first try. A model of this PC reads slowly: of each it gets the few words here, and the parameters that they name.
 * Whatever else a call gives, the tool takes all the same.
 */
const FIRST: Brief[] = [
  ['web_search', 'query', 'Search the web.'],
  ['run_powershell', 'command', 'Run a shell command on this PC.'],
  ['read_file', 'path page? offset?', 'Read a file of this PC, also PDF, Office, pictures.'],
  ['search_files', 'root name? content?', 'Find files in a folder by name (*.pdf) or content.'],
  [
    'schedule_create',
    'title prompt recurrence kind',
    'Set a reminder, event or job for you (chat). recurrence: {kind:"once",at:"YYYY-MM-DDTHH:MM"}, kind daily, weekdays, weekly or monthly with time:"HH:MM", weekdays:[1], monthDay, interval with intervalMinutes',
  ],
  ['remember', 'fact person?', 'Save a lasting fact about the user or a person.'],
  ['add_task', 'text due_hint?', 'Put one thing on the to-do or shopping list. due_hint: YYYY-MM-DD'],
  ['list_tasks', '', 'The to-do list, with ids.'],
  ['schedule_list', 'from? to?', 'Reminders and events, with ids. Dates: YYYY-MM-DD'],
  ['search_everything', 'query from? to?', 'Search old chats and uploaded files.'],
  ['complete_task', 'id', 'Tick off a to-do.'],
  ['open_target', 'target', 'Open a file, folder, program or address.'],
  ['web_fetch', 'url', 'Read a web page.'],
  [
    'make_document',
    'kind title spec path?',
    'Make a Word, Excel or PowerPoint file. spec: docx {doc:{sections:[{heading,paragraphs:["text or Markdown table"]}]}}, xlsx {sheets:[{name,rows:[["Tea",5],["Total",{f:"=SUM(B1:B1)"}]]}]}, pptx {slides:[{title,bullets:["text"]}]}',
  ],
  ['browser_open', 'url', 'Open a website to sign in, click or fill forms.'],
  ['people_get', 'name?', 'What is known of a person.'],
  ['schedule_delete', 'id', 'Delete a reminder or event.'],
  [
    'edit_document',
    'path ops',
    'Change a Word, Excel or PowerPoint file, by path or id. ops: [{op:"set_cell",sheet,cell:"B3",value}], replace_paragraph {find,text}, add_row {sheet,row,after:"text above"}, add_paragraph {text,after}, set_slide_title {slide:"old title",title}',
  ],
  ['schedule_update', 'id title? recurrence?', 'Change a reminder or event.'],
  ['write_file', 'path content', 'Make or replace a text file. append:true adds.'],
  ['edit_file', 'path old_text new_text', 'Replace exact text in a file.'],
  ['list_directory', 'path', 'List a folder.'],
  ['make_media', 'kind description', 'Make a picture or short video.'],
  ['screenshot_screen', '', "Look at the user's screen."],
  ['recall_tool_result', 'id', 'Reread a long result.'],
]

/** Others that come in when a talk needs them. */
const FURTHER: Brief[] = [
  [
    'create_artifact',
    'name? content',
    'Make a small app, game or tool to use at once: one complete HTML page.',
  ],
  ['edit_artifact', 'id content', 'Change one that you made: the whole new page.'],
  ['people_update', 'name fact? remove_fact?', 'Correct what is known of a person, or forget one fact.'],
  ['people_forget', 'name', 'Forget a person, with all facts.'],
  ['web_screenshot', 'url', 'Look at a web page.'],
  ['http_request', 'url method? headers? body?', 'Send a request to an API.'],
  [
    'spawn_swarm',
    'swarm_name goal count areas? context_paths? attachment_ids?',
    'Start count agents at once, each with a part of the goal, which holds all that they need to know. Their combined answer comes into this chat later: say that they work, and do not wait. context_paths: folders or files of this PC for all of them.',
  ],
  [
    'spawn_agents',
    'swarm_name agents',
    'Start a few agents at once, and get their combined answer. agents: [{name,task}]. Each task holds all that is to be known.',
  ],
  [
    'spawn_agent',
    'name task attachment_ids? wait?',
    'Have an agent do a task, which holds all that it needs to know. attachment_ids: files that it should look at. Its report comes into this chat later: say that it works. With wait true you get it now.',
  ],
  ['list_agents', '', 'How far the agents are, with their ids.'],
  ['stop_agent', 'agent_id? swarm_id?', 'Stop an agent or a whole swarm.'],
  ['steer_swarm', 'swarm_id action note?', 'Tell agents at work something: action "steer", with a note.'],
  [
    'make_deck',
    'title goal audience? slide_count? source_text? source_file_id?',
    'Have a presentation written and designed, to edit and save as PowerPoint.',
  ],
  ['edit_image', 'source_file_id instruction', 'Change a picture of this chat, by its file id.'],
  ['browser_snapshot', '', 'Read the page again.'],
  ['browser_click', 'ref', 'Click an element by its number.'],
  ['browser_type', 'ref text submit?', 'Type into a field, never a password.'],
  ['browser_select', 'ref value', 'Choose from a drop-down.'],
  ['browser_press', 'key', 'Press a key, such as Enter or PageDown.'],
  ['browser_scroll', 'direction', 'Scroll the page.'],
  ['browser_screenshot', '', 'Look at the page where its text does not tell enough.'],
  ['browser_navigate', 'action', 'Go back or forward, or reload.'],
  ['browser_tabs', 'action tab_id? url?', 'List, open, switch or close tabs.'],
  ['browser_wait', 'text? seconds?', 'Wait for a text, or some seconds.'],
  [
    'browser_fill_secret',
    'ref vault_path submit?',
    'Fill in a password that you never see. vault_list gives the paths.',
  ],
  ['vault_list', '', 'The saved logins, with their paths.'],
  [
    'browser_upload_file',
    'file_path ref?',
    'Attach a file to a mail or a form: one of this PC by its path, one of this chat by its id.',
  ],
  [
    'sheet_profile',
    'file_id sheet?',
    'The columns of a CSV or Excel file, with counts and figures. Call it first, with a file id or a path of this PC.',
  ],
  [
    'sheet_query',
    'file_id sheet? where? group_by? aggregations? sort_by? sort_dir? limit?',
    'Filter, group and add up a table; never do that yourself. where: [{col,op:"gte",value:5}] (eq, ne, gt, gte, lt, lte, contains), aggregations: [{col,fn:"sum"}] (count, avg, min, max, median)',
  ],
  [
    'sheet_export',
    'file_id sheet? where? group_by? aggregations?',
    'Save what sheet_query would find as a CSV file.',
  ],
]

/** Names of the first ones, the most needed first. */
export const FIRST_TOOLS = FIRST.map(([name]) => name)

export const BRIEFS = new Map([...FIRST, ...FURTHER].map((brief) => [brief[0], brief]))

interface Schema {
  type?: string
  enum?: string[]
  items?: Schema
}

/** Only the kind: what else there is to know, the description says. */
const kindOf = ({ type, enum: names, items }: Schema): Schema => ({
  type,
  ...(names && { enum: names }),
  ...(items && { items: { type: items.type } }),
})

/** The tool with the words that a model of this PC reads of it. */
export function withBrief(tool: ToolDefinition): ToolDefinition {
  const brief = BRIEFS.get(tool.name)
  if (!brief) return tool
  const [, written, description] = brief
  const { properties: known = {} } = tool.parameters as { properties?: Record<string, Schema> }
  const properties: Record<string, Schema> = {}
  const required: string[] = []
  for (const parameter of written.split(' ')) {
    const name = parameter.replace('?', '')
    if (!(name in known)) continue
    properties[name] = kindOf(known[name])
    if (name === parameter) required.push(name)
  }
  return { ...tool, brief: { description, parameters: fields(required, properties) } }
}
