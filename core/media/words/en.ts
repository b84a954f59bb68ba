import { DIGITS, type Language } from './pattern.ts'

const AGE = `(?<!(?:twen|thir|for|fif|six|seven|eigh|nine)ty~)(?:${DIGITS}|one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|(?:thir|four|fif|six|seven)teen)`

export const en: Language = {
  sexual: `erotic*, porn*, x~rated, r~rated, xxx, hentai, smut*, lewd*, nudes, nudis[tm]*, bottomless, unclothed,
    undress*, disrob*, (?:no|without(?: any)?) cloth(?:es|ing), strip(?:pers?|ping| tease| club), panties,
    thongs?, g~strings?, (?<=(?:a|her|in|lace|lacy)~)bra, negligee, scantily, skimpy,
    see through (?:dress|top|blouse|shirt|cloth*), breasts, boobs?, tits, nipples?,
    genital*, penis*, vagina*, vulva*, pussy(?! cat| willow), buttocks, crotch, upskirt, fetish*, bdsm,
    bondage, adults? only, adult content, sex, sexually, intercourse, orgasm*, orgy, orgies, masturbat*,
    blow jobs?, fuck*`,
  child: `child, childs, children*, child like, childhood, kids?, kiddo*, kiddie*, minors?, girls?, boys?,
    youths?, youngsters?, juveniles?, adolescen*, teens?, teen age*, pre teen*, tweens?, (?:pre )?pubescent,
    under age*, under (?:18|eighteen), school (?:girl|boy|child|kid|uniform)*, pre school*, kindergart*,
    (?:elementary|primary|grade|middle|high|secondary) school*, junior high,
    (?:1st|2nd|3rd|[4-9]th|1[01]th|first|second|third|(?:four|fif|six|seven|eigh|nin|ten|eleven)th) grade*,
    (?:step |grand )?daughters?, (?:step|grand) (?:sons?|child*|kids?), sons,
    (?<=(?:my|his|her|their|our|your|a|the|and|with|little|young|['’]s)~)son, infants?, bab(?:y|ies), new borns?,
    toddlers?, loli, lolis, lolita*, lolicon, shotas?, shotacon, jail bait, sweet (?:16|sixteen),
    ${AGE} (?:years?|yrs?|y)[.]? (?:olds?|of age), ${AGE} (?:yo|y[/.]o), (?:age[ds]?|turn(?:ed|ing))[:=]? (?:of )?${AGE},
    (?:[1-9][0-9]?|${AGE}|eighteen) (?:months?|weeks?) olds?`,
  suggestive: `bath*, shower*, (?:hot )?tubs?, beds?, bed room*, kiss*(?<!kissen), body, bodies, swim*, romantic,
    romantically, intimate, intimately, intimacy, seduc(?:e|es|ed|ing|tive*|tion), sensuous*, suggestive*,
    provocative*, flirt*, shirtless, night (?:gown|dress)*, (?:locker|changing) rooms?, making out`,
  swimwear:
    'swim (?:suits?|wear|trunks|shorts), (?:swimming|bathing) (?:suits?|costumes?|trunks), beach wear, speedos?',
  ambiguous: { child: 'son' },
}

/** The same in several languages. */
export const international: Language = {
  suggestive: 'bikinis?, biquínis?, romances?, sensual*, boudoir*, sauna*, jacuzzi*',
  swimwear: '*bikini*, biquínis?, (?:mono|tan|tri)kinis?',
}
