import { DIGITS, type Language } from './pattern.ts'

const AGE = `(?<!(?:vinte|inta|enta)~e~)(?:${DIGITS}|um|dois|três|quatro|cinco|seis|sete|oito|nove|dez|onze|doze|treze|(?:c|qu)atorze|quinze|dezesseis|dezessete)`

/** "Nu", "sexo", "bebê" and others stand in the French and Spanish lists already. */
export const pt: Language = {
  sexual: `nuas?, nudez, seminu(?:a|as|s)?, pelad(?:inh)?[oa]s?, despid[oa]s?, despindo, sem roupas?,
    tir*~as?~roupas?, sexuais, roupas? íntimas?, roupas? de baixo, calcinhas?, cuecas?, sutiãs?,
    decot(?:es?|ad*), seios, peitos, mamilos?, nádegas, bundas?, pênis, transando,
    (?:só|somente|apenas) para adultos`,
  child: `crianç*, criancinhas?, menin(?:inh)?[oa]s?, garot(?:inh)?[oa]s?, guris?, gurias?, moleque*,
    molecas?, mocinhas?, novinh[oa]s?, filh(?:inh)?[oa]s?, entead[oa]s?, bebês?, nenéns?, neném, nenês?,
    recém nascid*, infância, colegia(?:l|is), ensino (?:médio|fundamental), ${AGE} an(?:inh)?os?,
    idade:? (?:de )?${AGE}`,
  suggestive: `banh(?:os?|eir*|ando|ar), chuveiros?, beij*, corpos?, (?:no|num|um|seu|do)~quarto, natação,
    mai[ô]s?, sungas?, romântic[oa]s?, sedutor*, sensuais, provocantes?, sem camis*, vestiários?`,
  swimwear: 'mai[ô]s?, sungas?, (?:roupas?|trajes?) de banho, moda praia',
  ambiguous: { suggestive: 'quarto' },
}
