/** Reads TeX, also that of chemistry: `\ce{H2O}`. */
import typesetter from 'katex'
import 'katex/contrib/mhchem'

export { typesetter }
