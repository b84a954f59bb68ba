/** Other things that hands do in the window. */
export { lanes, use } from './enter.ts'

// biome-ignore format: each use is a line
export const uses: Record<string, string[]> = {
  'a word for the search': ['click Search chats', 'type milk'],
  'a word for the palette': ['key Control+k', 'type settings'],
  'a command of the palette': ['key Control+k', 'type new chat', 'key Enter', 'type Hello'],
  'a new chat': ['click New chat', 'type Hello', 'key Enter'],
  'a reply to be edited': ['click Edit message', 'type !'],
  'right-click on a photo': ['right-click Show photo.png'],
  'right-click on a text': ['right-click A long text'],
  'right-click on a line': ['right-click Here it is'],
  'right-click on a link in the list': ['right-click Open chat'],
  'a look at a photo': ['click Show photo.png'],
  'a look at a photo, closed again': ['click Show photo.png', 'key Escape', 'type Nice'],
  'scroll by keys': ['key PageUp', 'type Hello'],
  'take back a word': ['type Hello there', 'key Control+Backspace'],
  'write all anew': ['type Hello there', 'key Control+a', 'type Bye'],
  'the last question again': ['key ArrowUp'],
}
