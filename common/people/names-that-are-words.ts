/** The lists of names that are words as well, without accents. `name-words.ts` tells when they mean somebody. */
const setOf = (names: string) => new Set(names.split(' '))

export const MONTHS = setOf('april august avril jan juin juli june juni mai maio marzo may')
/** Hardly ever a word in English or German: whoever writes all in lower case means somebody. */
export const MOSTLY_NAMES = setOf(
  'angelo aurora avril bart beau bella bianca blanca carol chiara claire clara consuelo daisy dean dolores earl elke ella ' +
    'flora frank glen gloria hazel heather holly ida ivy jack jan jean kay leon lola luna marina max mia nick noel pat peg ' +
    'pierre pilar piper randy rex rob rosa rowan sandy scarlet serena stella verity victoria viola wade warren ' +
    'woody wren люба майя марк',
)
/** All of them. */
export const WORDS = MONTHS.union(MOSTLY_NAMES).union(
  setOf(
    'al alba amber an ange angel are art ash aster autumn basil bay bear belle bent bill bin birch ' +
      'blanche blaze bliss brook buck bud buddy can candy cash cat chance charity chase chip christian ' +
      'clay cliff clover colt constant coral cruz crystal dale dawn des destiny dick don dot drew duke ' +
      'eden else engel ernst esperanza eve even ever faith falk fern forest gay gene ginger grace grant ' +
      'gray guy harmony he heath heaven heide herb honor hope hunter iris ivory jade jasmine jersey jesus ' +
      'jet jewel joy judge justice king kit lance lane lark laurel liberty lily linde link long love luck ' +
      'lucky luz mac major mar margarita mark marlin marshal mason melody mercedes mercy merit miles ' +
      'misty modesta my myrtle noble norm nova oak ocean odd olive opal page pan pansy patience paz pearl ' +
      'penny pepper per perla phoenix pink poppy porter price prince prudence queen rain ram raven ray ' +
      'red reed reiner rich river robin rock rocky rod rose rosemary ruby rusty sage savannah skip sky ' +
      'smith so sol soledad song star sterling stern stone storm sue summer sunny tanner teal temple ' +
      'tiger trinity true violet ward will willow wolf zen ' +
      // What pets are called.
      'bar biscuit blume canela caramel caramelo chocolat cinnamon cloud coco cookie copper erdnuss ' +
      'estrella flecki galleta ghost honey keks knopf krumel lowe marble mittens mocha muffin neige nieve ' +
      'noisette nube oreo patches peaches peanut prune pickle pumpkin reina rey schatten schnee shadow ' +
      'simba smokey snow snowball socke socks sonne sparky spot sugar toffee trufa whiskey wolke zimt ' +
      'вера лев любовь мира надежда поля роза роман света слава тема',
  ),
)
