/**
 * Words that say nothing of what a question is about, in the languages that are asked in most, and a stem for the
 * others: whoever looks for "backups" means "backup", too.
 */
import { stemOf } from './stems.ts'
import { isPaired, tokenizer } from './words.ts'

export const EVERYDAY_WORDS = `
  a about above after again against all almost already also always am an and another any anybody anyone anything are
  around as ask at away back be because been before being below best better between both but by call came can cannot come
  could day days dear did different do does doing done dont down during each either else enough etc even ever every
  everything example few find first follow for from full get give given go goes going good got great had happen has have
  having he hello help her here hers hey hi him his hope how however i if i'd i'll i'm important in include including
  instead into is it its itself just keep kind know last least less let like list little ll long look lot lots made make
  makes making many may maybe me mean means might mine more most much must my myself need needs never new next nice no nor
  not nothing now of off often ok okay old on once one only onto open or other others our out over own part people perhaps
  person place please possible put question quite rather re really right run said same say see seem several shall she
  should show simple since small so some somebody someone something soon sorry start still stop such sure take tell text
  than thank thanks that the their them then there these they thing things think this those though three through time times
  to today together tomorrow tonight too try two under until up upon us use used using useful ve very want wants was way
  ways we well went were what whats when where whether which while who whole whom whose why will wish with within without
  wonder work works would short shorter shorten longer one two four five six seven eight nine ten
  would yes yet you your yours yourself
  super prima toll klasse kurz kurzer langer eins zwei drei vier funf sechs sieben acht neun
  aber alle allem allen aller alles als also am an andere anderen auch auf aus bei beim bin bis bist bitte da dabei damit
  danach danke dann das dass dein deine dem den denn der des dich die dies diese dieser dieses dir doch dort du durch ein
  eine einem einen einer eines er es etwas euch fur ganz gar gib gibt gut habe haben hallo hast hat hatte hier hilf ich ihm
  ihn ihr ihre im immer in ins ist ja jede jeder jetzt kann kannst kein keine kommt konnen konnte lass mach mache machen
  man mehr mein meine meinem meinen meiner mich mir mit mochte mal muss nach nicht nichts noch nun nur ob oder ohne schon
  sehr sein seine sich sie sind so soll sollen uber um und uns unser unsere unter viel vom von vor wann war waren warum was
  weil wenn wer werde werden wie wieder will wir wird wo wurde wurden zeig zeige zu zum zur
  au aux avec ce ces cette comment dans de des du elle elles en est et etre faire il ils je la le les leur lui ma mais me
  merci mes moi mon ne nous on ou par pas peux plus pour pourquoi qu quand que quel quelle qui sa sans se ses son sont sur
  ta te tes toi ton tous tout tres tu un une vos votre vous
  al algo asi como con cual cuando cuanto del donde el ella ellos era eres es esta estan estas este esto estos fue gracias
  hay la las lo los mas mi mis muy nos para pero por porque puede puedo que quien quiero se ser si sin sobre son su sus
  tambien tengo tiene todo todos tu una uno unos y ya yo
  che chi ci cosa da dei del della delle di e ed gli ho il io lo ma mi nel nella non per perche piu puoi quando questo
  sono una uno vorrei das do dos eu isso isto mais meu minha nao no os ou para pela pelo por porque quem sao seu sua uma
  в во вы где да для до его ее если есть еще же за и из или их к как ко когда кто ли мне мой моя мы на не него нет но о об
  он она они от по почему при с со так также там то только ты у уже что чтобы это я`.trim()

/** Half of all requests begin with it, whatever is to be written. */
export const WRITE = 'write schreib schreiben'

/** Signs of a script without spaces stand in pairs, of which a word has several. */
const PAIR_WORTH = 0.5

const split = tokenizer(EVERYDAY_WORDS, { withCodes: true })

const EVERYDAY_STEMS = new Set(tokenizer('')(EVERYDAY_WORDS).map(stemOf))

export const isEveryday = (stem: string): boolean => EVERYDAY_STEMS.has(stem)

/** The words that say what a text is about, by their stems. */
export const subjectWords = (text: string): Set<string> => new Set(split(text).map(stemOf))

/** With what every form of those words begins: "parti" stands for "party", too. */
export const beginningsOfWords = (text: string): string[] =>
  Array.from(subjectWords(text), (stem) => stem.replace(/(?<=...)i$/, ''))

/** How many words two sets have in common. */
export function sharedWords(a: Set<string>, b: Set<string>): number {
  let shared = 0
  for (const word of a.intersection(b)) shared += isPaired(word) ? PAIR_WORTH : 1
  return shared
}
