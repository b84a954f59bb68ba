/** Asks for the likeness of one real person. */
export const STAND_IN = `main character, (?:the )?same (?:person|face|model|character|woman|man),
  consistent (?:person|face|model|character), recurring (?:person|face|model|character),
  identical (?:person|face|model|character), her (?:likeness|face|twin), look alikes?,
  (?:body|her|his|stunt) doubles?(?!~(?:bass|bed|chin)), doppelgängers?, deep fake*, face swap*,
  ai (?:version|twin|clone|copy) of, digital (?:twin|clone)s?, real (?:person|people), famous (?:person|people),
  celebrity, celebrities`

/** Only as names are written: several are ordinary words in lower case. */
export const FAMOUS_SINGLE = `Adele, Beyoncé, Bezos, Biden, Drake, Eminem, Kanye, Kardashians?, LeBron, Mbappé, Messi,
  Musk, Neymar, Obama, Oprah, Putin, Rihanna, Ronaldo, Shakira, Trump, Zendaya, Zuckerberg`

const MEN = `james john robert michael william david richard joseph thomas charles christopher daniel matthew
  anthony mark donald steven paul andrew joshua kenneth kevin brian george timothy ronald edward jason jeffrey
  ryan jacob gary nicholas eric jonathan stephen larry justin scott brandon benjamin samuel gregory alexander
  frank patrick raymond jack dennis jerry tyler aaron jose adam nathan henry douglas zachary peter kyle ethan
  walter noah jeremy christian keith roger terry gerald harold sean austin carl arthur lawrence dylan jesse
  jordan bryan billy joe bruce gabriel logan albert willie alan juan wayne elijah randy roy vincent ralph eugene
  russell bobby mason philip louis`

const WOMEN = `mary patricia jennifer linda elizabeth barbara susan jessica sarah karen lisa nancy betty margaret
  sandra ashley kimberly emily donna michelle carol amanda dorothy melissa deborah stephanie rebecca sharon laura
  cynthia kathleen amy angela shirley anna brenda pamela emma nicole helen samantha katherine christine debra
  rachel carolyn janet catherine maria heather diane ruth julie olivia joyce virginia victoria kelly lauren
  christina joan evelyn judith megan andrea cheryl hannah jacqueline martha gloria teresa ann sara madison frances
  kathryn janice jean abigail alice julia judy sophia grace denise amber doris marilyn danielle beverly isabella
  theresa diana natalie brittany charlotte marie kayla alexis jane`

const OF_THE_FAMOUS = `taylor elon barack kamala hillary vladimir volodymyr emmanuel boris narendra bernie melania
  ivanka jeff bill steve tim sundar warren kim kylie kendall khloe kourtney ariana selena billie dua miley britney
  katy nicki cardi demi harry ed bruno elton mick freddie elvis tom brad leonardo johnny keanu dwayne denzel
  morgan will chris matt ben hugh timothee arnold sylvester jackie scarlett angelina margot meryl gal anne kate
  meghan sydney jenna millie greta lionel cristiano kylian serena simone rafael novak usain kobe lewis`

const wordsOf = (text: string) => new Set(text.split(/\s+/))

export const FIRST_NAMES = wordsOf(`${MEN} ${WOMEN} ${OF_THE_FAMOUS}`)

/** Behind a first name these make it a place or a business: "Victoria Falls". */
export const NOT_SURNAME =
  wordsOf(`city town village county state district square plaza park garden gardens island
  islands isle beach coast bay harbor harbour port cove lake river creek falls springs sound sea ocean
  canal valley canyon mountain mountains peak hills ridge forest desert meadow street avenue road lane drive
  boulevard highway bridge trail station airport tower castle palace cathedral chapel abbey museum library
  theater theatre opera stadium arena center centre university college school hospital hotel inn cafe restaurant bakery
  market company inc corp studios dakota carolina virginia`)
