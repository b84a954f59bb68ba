import { asksToKnow } from '../../common/question-words.ts'

/**
 * What people call the work of some tools, or of a family. None stands here that even a small window has room for
 * (`core/tools/first-tools.ts`), and where a word is missing, the model finds the tool by `more_tools`.
 */
export const KEYWORDS: Record<string, string> = {
  spawn_swarm: 'swarm|schwarm|essaim|enjambre|\\d\\d+ agent(?:s|en|es)',
  'spawn_agent spawn_agents': 'agents?|agenten|agentes',
  // Whoever has some started asks next how far they are, or has them told something.
  'list_agents stop_agent steer_swarm': 'agents?|agenten|agentes|swarm|schwarm|essaim|enjambre',
  fan_out: 'fan (?:\\w+ )?out',
  tournament: 'tournament|bracket|compete|turnier|tournoi|torneo',
  focus_group: 'focus group|fokusgruppe|(?:user|usability) test',
  deep_research: 'research|in[- ]depth|thorough(?:ly)?|recherch\\w+|investiga',
  workflows: 'workflows?|pipeline',
  bid_pack: 'bid|tender|rf[pq]|ausschreibung',
  tutor: 'tutor|teach me|quiz|test me|learn|bring mir|vokabeln|lernen|apprendre|aprender',
  verify: 'verify|(?:fact|double)-?check|überprüf\\w*|vérifie|verifica',
  'schedule_pause schedule_run_now': 'pause|pausier\\w*',
  narration: 'narrat\\w+|voice-?over|audio ?book|my (?:own )?voice|hörbuch',
  make_media: 'pictures?|photos?|images?|logo|videos?|draw|paint|bild|foto|male?|zeichne|dessine|imagen',
  make_story: 'story ?video',
  presentations:
    'presentations?|slides?|(?:slide |pitch )?deck|präsentation|folien|présentation|presentación',
  'create_artifact edit_artifact': 'app|game|calculator|build|spiel|baue?|programmiere?|jeu|juego',
  websites: '(?:web ?)?site|web ?page|landing page|homepage|webseite|internetseite|página web',
  'clipboard_read clipboard_write': 'clipboard|zwischenablage',
  screenshot_screen: 'screen|screenshot|bildschirm',
  'pc_snapshot pc_input': 'click|klick\\w*',
  github_and_cloudflare: 'github|pull requests?|cloudflare',
  browser: 'browser|log ?in(?:to)?|sign in|fill (?:in|out)|einloggen|formular',
  'vault_list list_logins': 'vault|logins?|saved passwords?',
  'memory_list people_update people_forget': 'forget|vergiss',
  'find_playbooks save_playbook': 'playbooks?',
  'prompt_library prompt_template_use': 'templates?|saved prompts?|vorlagen?',
  list_bookmarks: 'bookmark(?:s|ed)?|lesezeichen',
  document_libraries: 'librar(?:y|ies)|bibliothek',
  canvas: 'canvas|(?:the|my|our|this|das|dem|aufs) board',
  sheets: 'spread ?sheet',
  'signup_start signup_queue': 'sign (?:me|us) up',
}

const anyOf = (words: string, flags = 'iu') => new RegExp(`(?<!\\p{L})(?:${words})(?!\\p{L})`, flags)

const CLUES = Object.entries(KEYWORDS).map(([names, words]) => [anyOf(words), names.split(' ')] as const)

/** A request begins with a verb, or with "I want". */
const TELLS = anyOf('^(?:the|an?|my|our|it|he|she|they|we|there|der|die|das|mein\\w*)')
/** What a text is to be about comes later. */
const BEGINNING = /^(?:(?!(?:about|for|of|über|für|sur|pour|sobre|para)\s)[^\s:]+\s*){1,7}/i
/** Of their own things, people ask what only a tool can find out. */
const OWN = anyOf(
  '(?:my|our|this|that|mein\\w*|unser\\w*|dies\\w*|mon|ma|mes|mis?)(?:\\s+[^\\s:]+){1,3}',
  'giu',
)

const sentencesIn = (text: string) => text.split(/(?<=[.?!])\s+|\n/)
const isRequest = (sentence: string) => /\S/.test(sentence) && !asksToKnow(sentence) && !TELLS.test(sentence)

/** Whether something is to be done, rather than told. */
export const hasRequest = (text: string): boolean => sentencesIn(text).some(isRequest)

/** The tools that a text asks for, and their families. */
export function wishesIn(text: string): string[] {
  const asked = sentencesIn(text).flatMap((sentence) => [
    ...((isRequest(sentence) && BEGINNING.exec(sentence)) || []),
    ...(sentence.match(OWN) ?? []),
  ])
  return CLUES.flatMap(([clue, names]) => (asked.some((words) => clue.test(words)) ? names : []))
}
