/** Words of any question. A file that shares only these with one is not about it, however seldom files hold them. */
import { tokenize } from './chunks.ts'

const COMMON_WORDS = `
  accept according across act action active actual add advantage advice afraid afternoon age ago agree aim alone
  along alternative amazing amount animal answer appear apply area argue article author available average avoid
  aware bad basic beautiful became become begin behind believe benefit big bit body book boring born bring broken
  build busy buy calculate call capital care career case cause center century certain chance change character chat
  cheap check child choice choose city class clean clear close clothes cold collect color colour common compare
  comparison complete concept condition consider contain continue convert cook cool correct cost count country cover
  create culture current customer cut cycle daily danger dangerous dark dead deal death decide decision deep define
  definition depend describe description design detail develop die difference difficult difficulty dinner direct
  discover discuss dish distance double draft draw dream drink drive dry early earn earth easily east easy eat
  effect effective effort email end energy enjoy enter entire essay evening event exact exactly exercise exist
  expect expensive experience explain explanation express extra eye face fact fail fair fall false family famous far
  fast fat favorite fear feel feeling female few field fight figure fill final fine finish fit fix flat floor fly
  focus food foot force foreign forget form formal former forward free fresh friend front full fun function funny
  future gain game general generate girl goal god gold grow guess guide half hand handle happy hard hate head health
  healthy hear heart heavy height help hide high highest history hit hold home hot hour huge human hundred idea
  ideal image imagine impact improve increase individual influence information inside install interest interesting
  invent issue item job join joke jump keep kid kill kind king know knowledge lack lady land language large largest
  late later latest laugh law lead learn leave left length lesson letter level lie life light likely limit line link
  listen live living local lose loss love low lunch main male man manage march mark material matter meal meaning
  measure meet member memory men mention message method middle mile mind minute miss mistake model modern moment
  money month mood moon morning mountain mouth move myth name narrative nation natural nature near necessary
  negative new news night normal north note notice number object occur ocean offer official old opinion opportunity
  option order ordinary origin original outline outside overall owner page pain pair paragraph particular party pass
  past pattern pay peace perfect perform period personal phrase pick picture piece plan planet play poem point
  polite poor popular population position positive power practice prefer prepare present president pretty prevent
  price private probably problem process produce product professional program project pronounce proper protect prove
  provide public pull purpose push quality quick quickly quiet quote raise random range rate raw reach read ready
  real reality realize reason receive recently recommend recommendation record reduce refer region relate relation
  relationship remain remember remind remove repeat replace reply report request require research respond rest
  result return review rewrite rich rise risk role room root round rule run sad safe safely sale save scene search
  season second secret section seek sell send sense sentence separate serious serve service shape share sharp short
  side sign significant similar single sit situation size skill skin sky sleep slow slowly smart smell smile social
  society solution solve son sort sound source south space speak special specific speech speed spell spend sport
  square stand standard star state stay step stick stone story strange street strong structure student study style
  subject success successful suddenly suggest suggestion summarize summary sun support suppose surprise sweet symbol
  system table talk task taste teach team technique term test text theme theory thick thin third thought thousand
  tip title tool top topic total touch toward town tradition traditional translate travel trip trouble true truth
  turn type typical understand unique unit universe unusual usual usually value variety various version view visual
  voice wait wake walk war warm watch water wear weather week weekend weight welcome west wide wild win wind wish
  woman won word world worry worse worst worth write writing written wrong wrote year yesterday young abend alt
  andern anfang antwort arbeit art aufgabe auge bedeuten bedeutung beginnen beispiel bekannt bekommen berg beschreib
  beschreiben besser besten bild billig bleiben blau braucht brauche bringen brief buch dauern dauert denken dick
  ding drehen dunkel ende erde erfinden erklar erklaren erklarung erste erzahl erzahlen essen fahren farbe fehler
  fertig finden find frage frau frei freund fruh funktion gedicht gefahrlich gehen geht geld genau gern geschichte
  gesund getrank gibt glauben gleich gross grosse grund halten haus heiss heissen heisst helfen hell hilfe himmel
  hoch hoher hochste horen idee jahr jung kalt kaufen klein kommen kosten kostet lang lange langsam leben leicht
  lernen lesen letzte leute liebe liegen liste losung lustig macht madchen mann meinung mensch moglich monat morgen
  nacht nahe nehmen neu nutzen ort passieren preis rat recht rede regel reise richtig rot sagen satz schlafen
  schlecht schnell schon schreib schreiben schwer sehen seite sonne spiel spielen sprache sprechen stadt stark
  stehen stelle stellen stimmt stunde suchen tag teil tier tipp titel trinken ubersetz ubersetzen unterschied
  vergleich verstehen versuchen vorschlag wahr wasser weg weiss weit welt wenig wetter wichtig wissen witz woche
  wohnen wort zahl zeit ziel zusammenfassung
  january february march april may june july august september october november december monday tuesday wednesday
  thursday friday saturday sunday januar februar marz mai juni juli oktober dezember montag dienstag mittwoch donnerstag
  freitag samstag sonntag red blue green yellow white black
`

const STEMS = new Set(tokenize(COMMON_WORDS))

export const isCommon = (stem: string): boolean => STEMS.has(stem)
