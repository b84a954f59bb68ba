import { dialogs } from '../slots/dialogs.ts'
import { early, later } from '../slots/later.ts'

dialogs.search = {
  isOpen: ({ ui }) => ui.searchOpen,
  close: (state) => state.setUi({ searchOpen: false }),
  view: early(() => import('../components/search/UniversalSearch.tsx'), 'UniversalSearch'),
}
dialogs.foundImage = {
  isOpen: ({ ui }) => !!ui.foundImage,
  close: (state) => state.setUi({ foundImage: undefined }),
  view: later(() => import('../components/search/FoundImage.tsx'), 'FoundImage'),
}
