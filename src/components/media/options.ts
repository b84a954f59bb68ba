/** The shapes, in the order of the Media settings. */
export const mediaAspects = {
  portrait: 'Portrait 4:5',
  vertical: 'Vertical 9:16',
  square: 'Square 1:1',
  landscape: 'Landscape 16:9',
}
