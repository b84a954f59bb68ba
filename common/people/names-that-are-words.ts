/** The lists of names that are words as well, without accents. `name-words.ts` tells when they mean somebody. */
const setOf = (names: string) => new Set(names.split(' '))

export const MONTHS = setOf('april august avril jan juin juli june juni mai maio marzo may')
export const WORDS = setOf(
  'al alba amber an ange angel angelo april are art ash aster august aurora autumn avril bart ' +
    'basil bay bear beau bella belle bent bianca bill bin birch blanca blanche blaze bliss brook ' +
    'buck bud buddy can candy carol cash cat chance charity chase chiara chip christian claire clara ' +
    'clay cliff clover colt constant consuelo coral cruz crystal daisy dale dawn dean des destiny ' +
    'dick dolores don dot drew duke earl eden elke ella else engel ernst esperanza eve even ever ' +
    'faith falk fern flora forest frank gay gene ginger glen gloria grace grant gray guy harmony ' +
    'hazel he heath heather heaven heide herb holly honor hope hunter ida iris ivory ivy jack jade ' +
    'jan jasmine jean jersey jesus jet jewel joy judge juin juli june juni justice kay king kit ' +
    'lance lane lark laurel liberty lily linde link lola long love luck lucky luna luz mac mai maio ' +
    'major mar margarita marina mark marlin marshal marzo mason max may melody mercedes mercy merit ' +
    'mia miles misty modesta my myrtle nick noble noel norm nova oak ocean odd olive opal page pan ' +
    'pansy pat patience paz pearl peg penny pepper per perla phoenix pierre pilar pink piper poppy ' +
    'porter price prince prudence queen rain ram randy raven ray red reed reiner rex rich river rob ' +
    'robin rock rocky rod rosa rose rosemary rowan ruby rusty sage sandy savannah scarlet serena ' +
    'skip sky smith so sol soledad song star stella sterling stern stone storm sue summer sunny ' +
    'tanner teal temple tiger trinity true verity victoria viola violet wade ward warren will willow ' +
    'wolf woody wren zen ' +
    // What pets are called.
    'bar biscuit blume canela caramel caramelo chocolat cinnamon cloud coco cookie copper erdnuss estrella flecki galleta ' +
    'ghost honey keks knopf krumel leon lowe marble mittens mocha muffin neige nieve noisette nube oreo patches peaches peanut prune ' +
    'pickle pumpkin reina rey schatten schnee shadow simba smokey snow snowball socke socks sonne sparky spot stern ' +
    'sugar toffee trufa whiskey wolke zimt ' +
    'вера лев люба любовь майя марк мира надежда поля роза роман света слава тема',
)

/** Hardly ever a word in English or German: whoever writes all in lower case means somebody. */
export const MOSTLY_NAMES = setOf(
  'angelo aurora avril bart beau bella bianca blanca carol chiara claire clara consuelo daisy dean dolores earl elke ella ' +
    'flora frank glen gloria hazel heather holly ida ivy jack jan jean kay leon lola luna marina max mia nick noel pat peg ' +
    'pierre pilar piper randy rex rob rosa rowan sandy scarlet serena stella verity victoria viola wade warren ' +
    'woody wren люба майя марк',
)
