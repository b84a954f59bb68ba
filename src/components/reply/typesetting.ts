/** Draws formulas, also those of chemistry: `\ce{H2O}`. */
import 'katex/contrib/mhchem'
import typeset from 'rehype-katex'

export { typeset }
