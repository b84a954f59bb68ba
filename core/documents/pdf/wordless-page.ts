/** Stands for a page without text, among others that have some. */
export const WORDLESS_PAGE = '(There is no text on this page: it is a picture, or empty.)'
