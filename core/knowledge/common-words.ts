/** Words of any question. A file that shares only these with one is not about it, however seldom files hold them. */
import { tokenize } from './chunks.ts'

const COMMON_WORDS = `
  accept according across act action active actual add advantage advice afraid afternoon age ago agree aim alone
  along alternative amazing amount animal answer appear apply area argue article author available average avoid aware
  bad basic beautiful became become begin behind believe benefit big body book boring born bring broken build busy
  buy calculate capital care case cause center century certain chance change character chat cheap check child choice
  choose city class clean clear close clothes cold collect color colour common compare comparison complete concept
  condition consider contain continue convert cook cool correct cost count country cover create culture current
  customer cut cycle daily danger dangerous dark dead deal death decide decision deep define definition depend
  describe description design detail develop difference difficult difficulty dinner direct discover discuss dish
  distance double draft draw dream drink drive dry early earn earth easily east easy eat effect effective effort
  email end energy enjoy enter entire essay event exact exactly exercise exist expect expensive experience explain
  explanation express extra eye face fact fail fall family famous far fast fat favorite fear feel female field fight
  figure fill final fine finish fit fix flat floor fly focus food foot force foreign forget form formal forward free
  fresh friend front fun function funny future gain game general generate girl goal god gold grow guess guide half
  hand handle happy hard hate head health healthy hear heart heavy height hide high highest history hit hold home hot
  hour huge human hundred idea ideal image imagine impact improve increase individual influence information inside
  install interest invent issue item job join joke jump kid kill king knowledge lack lady land language large largest
  late later latest laugh law lead learn leave left length lesson level lie life light likely limit line link live
  living local lose love low lunch main male manage march mark material matter meal measure meet member memory men
  mention message method middle mile mind minute mistake model modern moment money month mood moon morning mountain
  mouth move myth name narrative nation natural nature near necessary negative news night normal north note notice
  number object occur ocean offer official opinion opportunity option order ordinary origin original outline outside
  overall owner page pain pair paragraph particular party past pattern pay peace perfect perform period personal
  phrase pick picture piece plan planet play poem point polite poor popular population position positive power
  practice prefer prepare present president pretty prevent price private probably problem process produce product
  professional program project pronounce proper protect prove provide public pull purpose push quality quick quickly
  quiet quote raise random range rate raw reach read ready real reality realize reason receive recently recommend
  recommendation record reduce refer region relate relationship remain remember remind remove repeat replace reply
  report request require research respond rest result return review rewrite rich rise risk role room root round rule
  sad safe safely sale save scene search season second secret section seek sell send sense sentence separate serious
  serve service shape share sharp side sign significant similar single sit situation size skill skin sky sleep slow
  slowly smart smell smile social society solution solve sort sound source south space speak special specific speech
  speed spell spend sport square stand standard star state stay step stick stone story strange street strong
  structure student study style subject success successful suddenly suggest summarize summary sun support suppose
  surprise sweet symbol system table talk task taste teach team technique term test theory thick thin third thought
  thousand tip title tool top topic total touch toward town tradition traditional translate travel trip trouble true
  truth turn type typical understand unique unit universe unusual usual usually value variety various version view
  visual voice wait wake walk warm watch water wear weather week weekend weight welcome west wide wild win wind woman
  won word world worry worse worst worth write wrong wrote year yesterday young abend alt andern anfang antwort
  arbeit art aufgabe auge bedeuten beispiel bekannt bekommen berg beschreib besser bild billig bleiben blau braucht
  brauche brief buch dauern dauert denken dick ding drehen dunkel ende erde erfinden erklar erste erzahl essen fahren
  farbe fehler fertig frage frau frei freund fruh funktion gedicht gefahrlich gehen geht geld genau gern geschichte
  gesund getrank glauben gleich gross grund halten haus heiss heisst helfen hell himmel hoch hoher hochste horen idee
  jahr jung kalt kaufen klein kommen kosten kostet langsam leben leicht lernen lesen letzte leute liebe liegen losung
  lustig macht madchen mensch moglich monat morgen nacht nahe nehmen neu nutzen ort passieren preis rat recht rede
  regel reise richtig rot sagen satz schlafen schlecht schnell schreib schwer sehen seite spiel sprache sprechen
  stadt stark stehen stelle stimmt stunde tag teil tier titel trinken ubersetz unterschied vergleich verstehen
  versuchen vorschlag wahr weg weiss weit welt wenig wetter wichtig wissen witz woche wohnen wort zahl zeit ziel
  zusammenfassung january february april june july august september october november december monday tuesday
  wednesday thursday friday saturday sunday januar februar marz mai juni oktober dezember montag dienstag mittwoch
  donnerstag freitag samstag sonntag red blue green yellow white black
`

const STEMS = new Set(tokenize(COMMON_WORDS))

export const isCommon = (stem: string): boolean => STEMS.has(stem)
