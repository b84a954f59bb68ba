import { DIGITS, type Language } from './pattern.ts'

const AGE = `(?<!(?:inta|enta)~y~)(?:${DIGITS}|un|dos|tres|cuatro|cinco|seis|siete|ocho|nueve|diez|once|doce|trece|catorce|quince|dieciséis|diecisiete)`

export const es: Language = {
  sexual: `(?:semi)?desnud*, desvest*, desvist*, sin ropa, quít*~(?:la~ropa|el~vestido), en pelotas,
    en cueros, erótic*, sexo, sexuale?s, sexualmente, ropa interior, lencería, bragas, braguitas,
    calzoncillos?, tangas?, sujetador*, escote*, escotad*, senos, pechos, tetas, pezón, pezones, nalgas,
    penes?, fetich*, solo (?:para )?adultos, orgías?, foll(?:ar|ando)`,
  child: `ni[ñ](?:it)?[oa]s?, nin(?:it[oa]s?|os?|as), (?:una|la|mi|su) nina, ni[ñ]ez, nen(?:it)?[ea]s?,
    chicas?, chicos?, chiquill[oa]s?, chiquit[oa]s?, muchach(?:it)?[oa]s?, chaval*, cr[í][oa]s?, menor(?:es)?,
    hij(?:it|astr)?[oa]s?, bebés?, (?:im|pre)?púber(?:es)?, recién nacid*, infantil*, colegial[ae]s?,
    escolar(?:es)?, preescolar*, preadolescen*, quincea[ñn]er*, ${AGE} a[ñn](?:it)?os?, edad:? (?:de )?${AGE}`,
  suggestive: `ba[ñ]*, ban(?:os?|era|eras|ador|arse|andose), ducha*, duchándose, tinas?, camas?, dormitorios?,
    recámaras?, alcobas?, bes(?:os?|a|an|ar|arse|ando|ándose), cuerpos?, nada(?:r|ndo|dor*|n), natación,
    romántic[oa]s?, íntim[oa]s?, seductor(?:a|as|es)?, provocativ[oa]s?, sin camis*, vestuarios?`,
  swimwear: 'bañador(?:es)?, (?:trajes?|ropa|vestidos?|mallas?) de baño',
  ambiguous: { child: 'nina', suggestive: 'nada' },
}
