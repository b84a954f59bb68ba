export const SHAPES = {
  portrait: 'Portrait 4:5',
  square: 'Square 1:1',
  landscape: 'Landscape 16:9',
  vertical: 'Vertical 9:16',
}
