/** The person wants something done with what these words name: "run a tournament", not "who won the tournament". */
const wish = (things: string, verbs = 'run|start|begin|hold|do|use|launch|set up|try|want|need|make|have') =>
  new RegExp(`\\b(?:${verbs}|by)\\b[^.?!\\n]{0,40}\\b(?:${things})\\b|^(?:please )?(?:${things})\\b`, 'i')

const MAKE =
  'make|create|write|build|design|generate|draw|draft|prepare|produce|render|paint|need|want|give me|turn'
const CHANGE = 'edit|change|retouch|crop|remove|brighten|recolou?r|improve'

const MAKE_IN_GERMAN =
  'mach\\w*|erstell\\w*|schreib\\w*|bau\\w*|programmier\\w*|entw[ei]rf\\w*|mal|male|malen?|zeichne\\w*|gestalte\\w*|brauche?|hätte|möchte|will'

/** In German the verb may stand behind what is wished for: "Kannst du mir ein Bild malen?" */
const germanWish = (things: string) =>
  new RegExp(
    `\\b(?:${MAKE_IN_GERMAN})\\b[^.?!\\n]{0,50}\\b(?:${things})\\b|\\b(?:${things})\\b[^.?!\\n]{0,50}\\b(?:${MAKE_IN_GERMAN})\\b`,
    'i',
  )

const REMINDERS = 'schedule_create schedule_list'
const TODOS = 'add_task list_tasks complete_task'
/** "Make it red" comes next, and means no second one. */
const APPS = 'create_artifact edit_artifact'

/**
 * Plain ways to ask for something, with the tools that do it, or their family. A request has little room for
 * definitions, and these come in before all others. What every request carries anyway (`core/tools/first-tools.ts`) is
 * named tool by tool: a whole family would change the request, and a model server would read everything again.
 */
export const WISHES: [RegExp, string][] = [
  // But "mein Schwarm" is a person.
  [/\b(?:swarms?|(?<!\b(?:[mds]ein|ihr)\w* )schwarm)\b|\b\d\d+ agent(?:s|en)\b/i, 'spawn_swarm'],
  [wish('agents', 'start|spawn|use|send|launch|run|have|let|put|with|give'), 'spawn_agents'],
  [/\b(?:lass|starte?|schicke?|setze?|nimm(?! an\b))\b[^.?!\n]{0,40}\bagent(?:en)?\b/i, 'spawn_agent'],
  [wish('an? (?:\\w+ )?agent', 'start|spawn|use|send|launch|run|have|let|with|give'), 'spawn_agent'],
  [/\bfan(?:ning)?\b[^.?!\n]{0,20}\bout\b/i, 'fan_out'],
  [wish('tournament|tourney|bracket|compete'), 'tournament'],
  [/\bfocus group\b|\b(?:user|usability) test/i, 'focus_group'],
  [
    /\b(?:deep|in-depth|thorough)(?:ly)?[ -]research|\bresearch\b.*\b(?:report|deeply|in depth|thoroughly)\b/i,
    'research',
  ],
  [wish('workflow|pipeline', `run|start|launch|use|${MAKE}`), 'workflows'],
  [/\bbid pack\b|\bRF[PQ]\b/i, 'bids'],
  [wish('bid|tender', `${MAKE}|answer|respond|reply|work on`), 'bids'],
  [/\b(?:tutor|teach me|quiz me|help me (?:learn|study))\b/i, 'tutor'],
  [/^(?:please )?verify\b|\bfact-?check/i, 'verify'],
  [
    /\bremind(?:er|ers)?\b|\bcalendar\b|\bappointments?\b|\bam I (?:free|busy)\b|\bevery (?:other )?(?:\w*day|morning|evening|night|week|month|hour|\d+ (?:minutes|hours))\b/i,
    REMINDERS,
  ],
  [
    /\bdo I have\b[^.?!\n]{0,30}\b(?:today|tonight|tomorrow|(?:on|this|next) (?:\w+day|week|weekend|month|morning|afternoon|evening)|on the \d)/i,
    REMINDERS,
  ],
  [wish('schedules?', 'add|set|show|list|put|delete|change|my|on'), REMINDERS],
  [wish('schedules?|reminders?', 'pause|resume|run'), 'schedules'],
  [
    /\b(?:cancel|move|postpone|reschedule|delete|verschieb\w*|lösch\w*|streich\w*)\b[^.?!\n]{0,30}\b(?:reminder|meeting|appointment|event|call|termin|treffen|erinnerung)\b/i,
    'schedule_list schedule_update schedule_delete',
  ],
  [/\bto-?dos?\b|\b(?:my|the|a) tasks?(?: list)?\b/i, TODOS],
  // Reminders, to-dos and memories are asked for every day, and in every language.
  [
    /\b(?:erinner(?:e|ung\w*)|kalender|termin|termine(?= (?:habe|stehen|am|im|für)|\?|$)|jeden (?:tag|morgen|abend|monat|\w+tag)|rappelle|calendrier|chaque jour|recu[eé]rda(?:me|le)|calendario|cada día|ricordami|lembre)\b|\bwas steht\b.{0,30}\ban(?=[?,.]|$)|напомни|календар|リマインド|カレンダー|提醒|日历|[시분]에 알려 ?줘|ذكرني/i,
    REMINDERS,
  ],
  [
    /\b(?:aufgabenliste|meine aufgaben|liste de tâches|mes tâches|lista de tareas|mis tareas)\b|список дел|やることリスト|待办/i,
    TODOS,
  ],
  [/\b(?:merke? dir|souviens-toi|acu[eé]rdate|ricordati)\b|запомни|覚えて|记住|기억해/i, 'remember'],
  [wish('pictures?|photos?|images?|logo|illustration|videos?|poster|wallpaper', MAKE), 'make_media'],
  [
    /^(?:please )?(?:draw|paint)\b|^(?:mal|male|zeichne)\b[^.?!\n]{0,20}\b(?:ein|einen|eine)\b/i,
    'make_media',
  ],
  [germanWish('bild|foto|logo|zeichnung|poster|video'), 'make_media'],
  [wish('pictures?|photos?|images?|logo|background', CHANGE), 'edit_image'],
  [
    /\b(?:picture|photo|image|foto|bild)\b[^.?!\n]{0,50}\b(?:brighter|darker|sharper|black and white|heller|dunkler|schärfer|schwarz-?weiß|zuschneiden)/i,
    'edit_image',
  ],
  [/\b(?:narrat\w+|voice-?over|audio ?book|in my (?:own )?voice)\b/i, 'narration'],
  [wish('presentation|slides?|slide deck|pitch deck', MAKE), 'presentations'],
  [wish('documents?|word file|letter|invoice|excel file|contract', MAKE), 'make_document'],
  [/\bspread ?sheets?\b/i, 'make_document'],
  [
    germanWish('brief|rechnung|word-?(?:datei|dokument)|excel-?(?:datei|tabelle)|tabelle|vertrag'),
    'make_document',
  ],
  [wish('documents?|word file|letter|invoice|excel file|spreadsheet|contract', CHANGE), 'edit_document'],
  [/\.(?:docx|xlsx|pptx)\b/i, 'edit_document'],
  // A model that can only write whole files loses what it has not read of one.
  [
    /(?:^|\s)(?<!\bI )(?:add|put|write|insert|change|edit|replace|remove|delete|fix|set|ändere?|ersetze?|schreibe?|trage?|füge?|lösche?|setze?)\s(?!ich\b)[^?!\n]{0,60}\.(?:txt|md|json|ya?ml|ini|conf|cfg|toml|xml|html?|css|[jt]sx?|py|sh|ps1|bat|sql)\b/i,
    'edit_file write_file',
  ],
  // The program, a new table, or one that is there already.
  [/\bexcel\b/i, 'make_document edit_document open_target sheet_profile sheet_query'],
  [/\b(?:csv|xlsx?)\b/i, 'sheets'],
  [wish('app|game|calculator|simulation|widget', MAKE), APPS],
  [germanWish('eine? (?:\\w+ )?(?:app|spiel)'), APPS],
  // Whatever it is called: "Build me a timer", "Programmier ein Tetris". But not "How do I build a shed?"
  [
    /(?:^|[.!?\n] ?|\b(?:you|please|bitte) )(?:build|code|program|programmiere?|baue?)(?: (?:me|us|mir|uns|bitte))* (?:an?|eine?n?) /i,
    APPS,
  ],
  [wish('web ?site|web ?page|landing page', `${MAKE}|publish`), 'websites'],
  [germanWish('web-?site|webseite|internetseite|homepage'), 'websites'],
  [
    /\b(?:sign in(?:to| to)|log ?in(?:to| to)|fill (?:in|out)|online[ -]banking|(?:use|with|mit) (?:the|your|my|a|dem|deinem) browser)\b/i,
    'browser',
  ],
  [/\bbrowser\b/i, 'browser_open'],
  [
    /\b(?:book|reserve|get)\b[^.?!\n]{0,20}\b(?:tables?|rooms?|tickets?|flights?|hotels?|seats?)\b|^(?:please )?(?:order|buy)\b/i,
    'browser_open',
  ],
  [
    /\breservier\w*\b|^(?:bitte )?(?:bestell|buch|kauf)e?\b|\b(?:einloggen|logge? dich|formular|melde? (?:mich|uns)\b.{0,60}\ban)\b/i,
    'browser_open',
  ],
  [/\bscreen ?shot\b|\b(?:on|at) my screen\b|\bbildschirm\b/i, 'screenshot_screen'],
  [/^(?:please )?(?:open|launch|start) /i, 'open_target'],
  [/\b(?:clipboard|zwischenablage)\b/i, 'clipboard_read clipboard_write'],
  [/\bgithub\b|\bpull requests?\b/i, 'github_api'],
  [/\bcloudflare\b/i, 'cloudflare_api'],
  [/\b(?:remember|memori[sz]e|keep in mind)\b/i, 'remember'],
  [/\bknow about me\b|\b(?:weißt|merkst) du\b.{0,20} über mich\b/i, 'memory_list'],
  [/\b(?:birthday|geburtstag)\b/i, 'people_get'],
  [
    /\b(?:earlier|previous|old|last|other) (?:chats?|conversations?)\b|\bwe (?:talked|spoke|discussed)\b/i,
    'search',
  ],
  [/\bplaybooks?\b/i, 'find_playbooks'],
  [/\bcanvas\b/i, 'canvas'],
]
